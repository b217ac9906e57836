// Units are opened and reserved on the main thread. Programs and external code ask for it on theirs.
#pragma once
#include "core/MgErr.h"
#include <cstdint>
#include <functional>

struct OpenedRef {
    MgErr err = kNoErr;
    uint32_t ref = 0;  // 0: the work gives none
};
// Does the work there, and waits. 1039: the engine ends. The caller holds no lock that the main thread may want.
OpenedRef OpenOnMainThread(std::function<OpenedRef()> open);
