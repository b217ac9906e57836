// Window timers. Each posts one timer event when it is due. Any thread may call.
#pragma once
#include "app/events/WEvent.h"
#include "components/IJQMain.h"

MgErr WInitTimers();
MgErr WUninitTimers();

extern "C" {
// Both return 1, or 0 if the window already has a timer with this number; that timer is unchanged.
int32_t WStartTimer(Wind window, uint32_t delayMs, int32_t timerId);
int32_t WStartTimerEx(Wind window, uint32_t delayMs, int32_t timerId, LoopKind loopKind);
// Removes a timer of the window; -1 removes any one of them. Returns 1 if there was one.
int32_t WKillTimer(Wind window, int32_t timerIdOrAny);
int32_t WCheckTimers();  // posts the events that are due and returns the number of expired timers
}
