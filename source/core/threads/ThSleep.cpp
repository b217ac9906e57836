#include "core/threads/ThEvent.h"
#include "platform/Clock.h"
#include "platform/Tasks.h"
#include "core/times/Clock.h"
#include <algorithm>

int32_t TicksForMillisecs(uint32_t ms)
{
    return std::min<uint64_t>(uint64_t(ms) * sysClkRateGet() / 1000, INT32_MAX);
}

void ThSleep(uint32_t ms)
{
    if (ms)
        CallThWaitHook();
    int32_t ticks = TicksForMillisecs(ms);
    // One more, because part of the current tick has already passed.
    taskDelay(ms && ticks < INT32_MAX ? ticks + 1 : ticks);
}

// The tick that it names begins when the clock shows it. A tick may pass before the wait begins, hence the clock is read again.
uint32_t ThSleepUntil(uint32_t target, uint32_t now)
{
    if (MillisecCmp(target, now) <= 0)
        return now;
    CallThWaitHook();
    for (now = MilliSecs(); MillisecCmp(target, now) > 0; now = MilliSecs())
        taskDelay(TicksForMillisecs(MillisecCmp(target, now)));
    return now;
}
