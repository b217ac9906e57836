#include "core/HRTime.h"
#include "platform/Clock.h"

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

double HRTimeToSeconds(const _HRTime* time) { return time->seconds + time->nanoseconds / 1e9; }
