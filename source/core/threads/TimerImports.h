// Functions that the timer threads need from the configuration, which is in the layer above. The application sets
// them before it starts the occurrence manager. If a function is null, the default applies.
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
