/*
 * Asks the configuration's callbacks for the priority of timer threads; a null hardWaitVeryHigh
 * counts as 0 and a null hardWaitTimeCritical as 1.
 */
#include "core/threads/TimerImports.h"
#include "core/threads/ThThread.h"

TimerImports gTimerImports;

bool IsHardWaitVeryHigh() { return gTimerImports.hardWaitVeryHigh && gTimerImports.hardWaitVeryHigh(); }

ThPriority TimerThreadPriority()
{
    if (IsHardWaitVeryHigh())
        return kThHigh;
    bool timeCritical = !gTimerImports.hardWaitTimeCritical || gTimerImports.hardWaitTimeCritical();
    return timeCritical ? kThVeryHigh : kThCritical;
}
