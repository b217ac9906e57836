// Seconds that nobody sets, as people and other machines do with the time of day: for limits that can be longer than the 24 days that
// two moments of MilliSecs can lie apart.
#pragma once
#include "core/times/Clock.h"
#include "platform/Clock.h"
#include <algorithm>
#include <cmath>

inline uint32_t UptimeInSecs() { return uint32_t(fqTimestamp64() / fqTimestampFreq()); }

// By how much the clock that people see is ahead. Rounded only here: so each moment has one time there, whenever somebody asks.
inline int64_t SecsAheadOfUptime()
{
    double now;
    GetFloat64Time(&now);
    return std::llrint(now - double(fqTimestamp64()) / double(fqTimestampFreq()));
}

inline uint32_t UptimeToSecs(uint32_t uptimeInSecs) { return uint32_t(uptimeInSecs + SecsAheadOfUptime()); }
// 0: before the machine started.
inline uint32_t SecsToUptime(uint32_t secondsSince1904)
{
    return uint32_t(std::clamp(secondsSince1904 - SecsAheadOfUptime(), int64_t(0), int64_t(UINT32_MAX)));
}
