// Functions of the configuration, which belongs to the layer above, that the timer threads use. The application sets
// them before it starts the occurrence manager. A null function means the default.
#pragma once
#include "core/Types.h"
#include "core/threads/ThThread.h"

struct TimerImports {
    int32_t (*hardWaitVeryHigh)();      // default 0
    int32_t (*hardWaitTimeCritical)();  // default 1
    // Returns an error and leaves value unchanged if the setting is missing.
    MgErr (*getSetting)(QuadChar type, ConstPStr name, void* value);
};
extern TimerImports gTimerImports;

// Return the priority that the settings give to the occurrence timer and the countdown ticker.
bool IsHardWaitVeryHigh();
ThPriority TimerThreadPriority();
