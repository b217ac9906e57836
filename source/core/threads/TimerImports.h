// What the timer threads of this layer need of the configuration, a layer above. The application sets it before
// it starts the occurrence manager; a null function leaves the default.
#pragma once
#include "core/Types.h"
#include "core/threads/ThThread.h"

struct TimerImports {
    int32_t (*hardWaitVeryHigh)();      // default 0
    int32_t (*hardWaitTimeCritical)();  // default 1
    MgErr (*getSetting)(QuadChar type, ConstPStr name, void* value);  // an error: not set, value untouched
};
extern TimerImports gTimerImports;

// Where those settings put the occurrence timer and the countdown ticker.
bool IsHardWaitVeryHigh();
ThPriority TimerThreadPriority();
