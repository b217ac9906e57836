// Moments that can be sorted: the clock of MilliSecs, as it would be if it never wrapped. Differences of 32 bits are no order,
// since who waits for long may be further from some than from others.
#pragma once
#include "core/times/Clock.h"
#include "platform/Clock.h"
#include <algorithm>
#include <cstdint>

using Moment = int64_t;  // in milliseconds, as Now gives it

inline Moment Now() { return Moment(fqTimestamp64() / (fqTimestampFreq() / 1000)); }
// The one that MilliSecs calls so, up to 24 days from now.
inline Moment MomentOf(ClockTime time)
{
    const Moment now = Now();
    return now + MillisecCmp(time, uint32_t(now));
}
// When to look again for who waits until then, on the clock of MilliSecs. What is further away takes several looks.
inline uint32_t NextLookAt(Moment moment)
{
    constexpr Moment kFurthest = 1 << 30;
    return uint32_t(std::min(moment, Now() + kFurthest));
}
