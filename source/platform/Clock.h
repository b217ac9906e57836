// The target's clocks. The engine takes all times from here, so that tests can control them: don't read the time
// from the C or C++ library.
#pragma once
#include "platform/OutsideApi.h"
#include <cstdint>

uint32_t tickGet();         // ticks since the start; wraps around
int32_t sysClkRateGet();    // ticks per second: 1000

// A counter for intervals and time stamps, and its frequency per second.
uint64_t fqTimestamp64();
uint64_t fqTimestampFreq();
void GetHighResTimestamp(uint32_t* high, uint32_t* low);  // the same counter, in two halves

namespace target {
constexpr int32_t kRealTimeClock = 0;
struct TimeSpec {
    uint32_t seconds;  // since 1970-01-01 00:00 UTC
    uint32_t nanoseconds;
};
// Return 0, or -1 if clock isn't target::kRealTimeClock, the only clock there is.
int32_t clock_gettime(int32_t clock, TimeSpec* time);
int32_t clock_getres(int32_t clock, TimeSpec* resolution);
}

// For tests. HoldClock(true) stops all clocks. From then on only AdvanceClock moves them, and waits with a time
// limit last until it does. AdvanceClock moves ticks, time stamps and the real time at once, and ends every wait
// whose time is up. It also works while the clocks run.
//
//     HoldClock(true);
//     std::thread waiter([&] { result = semTake(signal, 50); });
//     AwaitTimedWaits(1);     // the waiter has begun to wait
//     AdvanceClock(49);       // it still waits
//     AdvanceClock(1);        // now it returns with kObjTimeout
TEST_API void HoldClock(bool held);
TEST_API void AdvanceClock(uint32_t periodMs);
TEST_API void SetTimeOfDay(int32_t secondsLater);  // moves only the real time, as when a person sets the clock
TEST_API void AwaitTimedWaits(uint32_t count);  // returns as soon as `count` tasks sleep or wait with a time limit
