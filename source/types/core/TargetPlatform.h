// How the target we run on lays out data.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/ITargetPlatformAlignment.h"

ITargetPlatformAlignment* GetCompilerTargetPlatform();
OUTSIDE_API int32_t GetSpecialClusterRules(int32_t unused);  // a callback of type descriptors, which passes a number that nobody needs
