// The four-character codes of the platforms that compiled code is made for.
#pragma once
#include "config/CPUInformation.h"
#include "config/OpSystemInfo.h"
#include "core/Types.h"

QuadChar GetPlatformCodeForTarget(JQAppOSTarget os, JQAppCPUTarget cpu);  // 0: there is no compiled code for it
int32_t IsKnownHostPlatformCode(QuadChar platform);                          // 1: development hosts run there
