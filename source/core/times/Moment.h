// Times that can be sorted: like MilliSecs, but 64 bits long, so they don't wrap. The 32-bit times of MilliSecs can't
// be sorted, because two of them may be too far apart to tell which is later.
#pragma once
#include "core/times/Clock.h"
#include "platform/Clock.h"
#include <algorithm>
#include <cstdint>

using Moment = int64_t;  // in milliseconds, as Now gives it

inline Moment Now() { return Moment(fqTimestamp64() / (fqTimestampFreq() / 1000)); }
// Converts a time of MilliSecs that is at most 24 days from now.
inline Moment MomentOf(ClockTime time)
{
    const Moment now = Now();
    return now + MillisecCmp(time, uint32_t(now));
}
// Returns when a thread that waits for the moment has to check the time again, on the clock of MilliSecs. Distant
// moments need several checks.
inline uint32_t NextLookAt(Moment moment)
{
    constexpr Moment kFurthest = 1 << 30;
    return uint32_t(std::min(moment, Now() + kFurthest));
}
