// Four-character codes of the platforms for which compiled code exists.
#pragma once
#include "config/CPUInformation.h"
#include "config/OpSystemInfo.h"
#include "core/Types.h"

QuadChar GetPlatformCodeForTarget(JQAppOSTarget os, JQAppCPUTarget cpu);  // 0 if there is no compiled code for this target
int32_t IsKnownHostPlatformCode(QuadChar platform);                       // returns 1 if development hosts run on this platform
