// Window timers: each posts one timer event when its time has come. Any thread may call.
#pragma once
#include "app/events/WEvent.h"
#include "components/IJQMain.h"

MgErr WInitTimers();
MgErr WUninitTimers();

extern "C" {
// 0: that window already has a timer of that id, and nothing changes; 1 otherwise.
int32_t WStartTimer(Wind window, uint32_t delayMs, TimerNumber timerId);
int32_t WStartTimerEx(Wind window, uint32_t delayMs, TimerNumber timerId, LoopKind loopKind);
// Removes one timer; -1 stands for any of the window's. 1 when there was one.
int32_t WKillTimer(Wind window, TimerNumber timerIdOrAny);
int32_t WCheckTimers();  // posts the events that are due, and says how many timers went
}
