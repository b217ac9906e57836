// The data layout of the platform that the engine runs on.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/ITargetPlatformAlignment.h"

ITargetPlatformAlignment* GetCompilerTargetPlatform();
// A callback of type descriptors. The number that they pass has no meaning.
CPP_API int32_t GetSpecialClusterRules(int32_t unused);
