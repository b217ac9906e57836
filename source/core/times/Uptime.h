// Seconds since the engine started. Unlike the time of day, nobody can set them. For limits longer than 24 days, the
// largest difference between two times of MilliSecs.
#pragma once
#include "core/times/Clock.h"
#include "platform/Clock.h"
#include <algorithm>
#include <cmath>

inline uint32_t UptimeInSecs() { return uint32_t(fqTimestamp64() / fqTimestampFreq()); }

// Returns the difference between the time of day and the uptime. Only this function rounds, so a moment has the same
// time of day whenever it is converted.
inline int64_t SecsAheadOfUptime()
{
    double now;
    GetFloat64Time(&now);
    return std::llrint(now - double(fqTimestamp64()) / double(fqTimestampFreq()));
}

inline uint32_t UptimeToSecs(uint32_t uptimeInSecs) { return uint32_t(uptimeInSecs + SecsAheadOfUptime()); }
// Returns 0 for a time before the engine started. Such times begin again at 0 in 2040, so this takes the latest moment that
// fits and isn't more than a day ahead.
inline uint32_t SecsToUptime(uint32_t secondsSince1904)
{
    constexpr int64_t kDay = 24 * 60 * 60;
    const int64_t ahead = SecsAheadOfUptime(), latest = ahead + UptimeInSecs() + kDay;
    const int64_t moment = latest - uint32_t(latest - secondsSince1904);
    return uint32_t(std::clamp(moment - ahead, int64_t(0), int64_t(UINT32_MAX)));
}
