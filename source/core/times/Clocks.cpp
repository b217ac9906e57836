/*
 * Reads the system's clocks: the time of day comes from GetCurrentATime128, whose result the other
 * time-of-day functions convert, while MilliSecs reads the tick counter.
 */
#include "platform/Clock.h"
#include "core/times/Clock.h"
#include <cmath>

void GetCurrentATime128(ATime128* now)
{
    target::TimeSpec time;
    *now = ATime128();
    if (target::clock_gettime(target::kRealTimeClock, &time) == 0)
        *now = k1970Time + ATime128(time.seconds, time.nanoseconds / 1e9);
}

void GetFloat64Time(double* now)
{
    ATime128 t;
    GetCurrentATime128(&t);
    *now = double(t);
}

uint32_t TimeInSecs()
{
    double now;
    GetFloat64Time(&now);
    return uint32_t(std::llrint(now));
}

void GetCurrentSecsAndMillis(SecsAndMillis* now)
{
    double seconds;
    GetFloat64Time(&seconds);
    const int64_t whole = int64_t(seconds);
    // Rounding can give 1000, which is carried below: 10.9996 s becomes 11 s and 0 ms.
    const uint32_t millis = uint32_t(std::lrint((seconds - double(whole)) * 1000));
    now->seconds = uint32_t(whole + millis / 1000);
    now->millis = uint16_t(millis % 1000);
}

uint32_t MilliSecs() { return tickGet(); }  // the clock ticks 1000 times a second
