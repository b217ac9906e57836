// Time stamps of the system's real-time clock, for measuring intervals.
#pragma once
#include "core/MgErr.h"
#include "platform/OutsideApi.h"

struct _HRTime {
    uint32_t seconds;
    uint32_t nanoseconds;  // below 1,000,000,000 in a normalised stamp
};

int32_t HRTimeGetNow(_HRTime* now);  // 0, or -1 when the clock cannot be read
CPP_API int32_t HRTimeNow(_HRTime* now);     // same as HRTimeGetNow
CPP_API void HRTimeClear(_HRTime* time);
CPP_API void HRTimeSet(_HRTime* time, uint32_t seconds, uint32_t nanoseconds);
CPP_API void HRTimeSubtract(const _HRTime* a, const _HRTime* b, _HRTime* difference);
CPP_API void HRTimeAdd(const _HRTime* a, const _HRTime* b, _HRTime* sum);
double HRTimeToSeconds(const _HRTime* time);

// -- Inline, because profiled programs calculate with time stamps at every call

constexpr uint32_t kHRTimeSecond = 1'000'000'000;

// Returns a - b.
inline _HRTime HRTimeDifference(const _HRTime* a, const _HRTime* b)
{
    bool borrow = a->nanoseconds < b->nanoseconds;
    return {a->seconds - b->seconds - borrow, a->nanoseconds - b->nanoseconds + borrow * kHRTimeSecond};
}

inline _HRTime HRTimeSum(const _HRTime* a, const _HRTime* b)
{
    uint32_t nanoseconds = a->nanoseconds + b->nanoseconds;
    bool carry = nanoseconds >= kHRTimeSecond;
    return {a->seconds + b->seconds + carry, nanoseconds - carry * kHRTimeSecond};
}

// Returns -1 if a is earlier.
inline int32_t HRTimeCompare(const _HRTime* a, const _HRTime* b)
{
    if (a->seconds != b->seconds)
        return a->seconds < b->seconds ? -1 : 1;
    return (a->nanoseconds > b->nanoseconds) - (a->nanoseconds < b->nanoseconds);
}

// Returns 0 if the system's clock was set back between `start` and `end`.
inline _HRTime HRTimeElapsed(const _HRTime* start, const _HRTime* end)
{
    return HRTimeCompare(start, end) < 0 ? HRTimeDifference(end, start) : _HRTime{};
}
