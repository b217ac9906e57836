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

uint32_t ThSleepUntil(uint32_t target, uint32_t now)
{
    int32_t ms = MillisecCmp(target, now);
    if (ms <= 0)
        return now;
    ThSleep(ms);
    return MilliSecs();
}
