// Seconds that nobody sets, as people and other machines do with the time of day: for limits that can be longer than the 24 days that
// two moments of MilliSecs can lie apart.
#pragma once
#include "core/times/Clock.h"
#include "platform/Clock.h"
#include <algorithm>

inline uint32_t UptimeInSecs() { return uint32_t(fqTimestamp64() / fqTimestampFreq()); }

// The same moment on the clock that people see.
inline uint32_t UptimeToSecs(uint32_t moment) { return TimeInSecs() + (moment - UptimeInSecs()); }
// 0: before the machine started.
inline uint32_t SecsToUptime(uint32_t seconds)
{
    const int64_t moment = int64_t(seconds) - TimeInSecs() + UptimeInSecs();
    return uint32_t(std::clamp(moment, int64_t(0), int64_t(UINT32_MAX)));
}
