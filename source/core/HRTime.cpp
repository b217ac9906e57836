#include "core/HRTime.h"
#include "platform/Clock.h"

constexpr uint32_t kNanosecondsPerSecond = 1'000'000'000;

int32_t HRTimeGetNow(_HRTime* now)
{
    target::TimeSpec time{};
    int32_t result = target::clock_gettime(target::kRealTimeClock, &time);
    *now = {time.seconds, time.nanoseconds};
    return result;
}

int32_t HRTimeNow(_HRTime* now) { return HRTimeGetNow(now); }
void HRTimeClear(_HRTime* time) { *time = {}; }
void HRTimeSet(_HRTime* time, uint32_t seconds, uint32_t nanoseconds) { *time = {seconds, nanoseconds}; }
void HRTimeSubtract(const _HRTime* a, const _HRTime* b, _HRTime* difference) { *difference = HRTimeDifference(a, b); }
void HRTimeAdd(const _HRTime* a, const _HRTime* b, _HRTime* sum) { *sum = HRTimeSum(a, b); }

_HRTime HRTimeDifference(const _HRTime* a, const _HRTime* b)
{
    bool borrow = a->nanoseconds < b->nanoseconds;
    return {a->seconds - b->seconds - borrow, a->nanoseconds - b->nanoseconds + borrow * kNanosecondsPerSecond};
}

_HRTime HRTimeSum(const _HRTime* a, const _HRTime* b)
{
    uint32_t nanoseconds = a->nanoseconds + b->nanoseconds;
    bool carry = nanoseconds >= kNanosecondsPerSecond;
    return {a->seconds + b->seconds + carry, nanoseconds - carry * kNanosecondsPerSecond};
}

int32_t HRTimeCompare(const _HRTime* a, const _HRTime* b)
{
    if (a->seconds != b->seconds)
        return a->seconds < b->seconds ? -1 : 1;
    return (a->nanoseconds > b->nanoseconds) - (a->nanoseconds < b->nanoseconds);
}

_HRTime HRTimeElapsed(const _HRTime* start, const _HRTime* end)
{
    return HRTimeCompare(start, end) < 0 ? HRTimeDifference(end, start) : _HRTime{};
}

double HRTimeToSeconds(const _HRTime* time) { return time->seconds + time->nanoseconds / 1e9; }
