// Stamps of the system's real-time clock, to measure intervals with.
#pragma once
#include "core/MgErr.h"

struct _HRTime {
    uint32_t seconds;
    uint32_t nanoseconds;  // below 1,000,000,000 in a normalised stamp
};

int32_t HRTimeGetNow(_HRTime* now);  // 0, or -1 when the clock cannot be read
int32_t HRTimeNow(_HRTime* now);     // the same
void HRTimeClear(_HRTime* time);
void HRTimeSet(_HRTime* time, uint32_t seconds, uint32_t nanoseconds);
void HRTimeSubtract(const _HRTime* a, const _HRTime* b, _HRTime* difference);
void HRTimeAdd(const _HRTime* a, const _HRTime* b, _HRTime* sum);
_HRTime HRTimeDifference(const _HRTime* a, const _HRTime* b);  // a - b
_HRTime HRTimeSum(const _HRTime* a, const _HRTime* b);
_HRTime HRTimeElapsed(const _HRTime* start, const _HRTime* end);  // 0 when the system's clock was set back meanwhile
int32_t HRTimeCompare(const _HRTime* a, const _HRTime* b);  // -1: a is earlier
double HRTimeToSeconds(const _HRTime* time);
