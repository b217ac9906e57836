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
    // One more, because part of the current tick has already passed.
    taskDelay(delayMs && ticks < INT32_MAX ? ticks + 1 : ticks);
}

// The tick that it names begins when the clock shows it. A tick may pass before the wait begins, hence the clock is read again.
uint32_t ThSleepUntil(ClockTime target, ClockTime now)
{
    if (MillisecCmp(target, now) <= 0)
        return now;
    CallThWaitHook();
    for (now = MilliSecs(); MillisecCmp(target, now) > 0; now = MilliSecs())
        taskDelay(TicksForMillisecs(MillisecCmp(target, now)));
    return now;
}
