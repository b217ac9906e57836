#include "core/threads/ThEvent.h"
#include "platform/Clock.h"
#include "platform/Tasks.h"
#include "core/times/Clock.h"
#include <algorithm>

int32_t TicksForMillisecs(uint32_t delayMs)
{
    return std::min<uint64_t>(uint64_t(delayMs) * sysClkRateGet() / 1000, INT32_MAX);
}

void ThSleep(uint32_t delayMs)
{
    if (delayMs)
        CallThWaitHook();
    int32_t ticks = TicksForMillisecs(delayMs);
    // One tick more, because part of the current tick has already passed.
    taskDelay(delayMs && ticks < INT32_MAX ? ticks + 1 : ticks);
}

// Sleeps until the clock shows `target`, which is the start of that tick. The clock is read
// again first, because a tick may have passed since `now`.
uint32_t ThSleepUntil(ClockTime target, ClockTime now)
{
    if (MillisecCmp(target, now) <= 0)
        return now;
    CallThWaitHook();
    for (now = MilliSecs(); MillisecCmp(target, now) > 0; now = MilliSecs())
        taskDelay(TicksForMillisecs(MillisecCmp(target, now)));
    return now;
}
