// The target's clocks. All time in the engine comes from here, so that a test can move it: don't read
// the time from the C or C++ library.
#pragma once
#include "platform/OutsideApi.h"
#include <cstdint>

uint32_t tickGet();         // since the start; wraps
int32_t sysClkRateGet();    // ticks a second: 1000

// A counter for intervals and time stamps, and how often it counts a second.
uint64_t fqTimestamp64();
uint64_t fqTimestampFreq();
void GetHighResTimestamp(uint32_t* high, uint32_t* low);  // the same counter

namespace target {
constexpr int32_t kRealTimeClock = 0;
struct TimeSpec {
    uint32_t seconds;  // since 1970-01-01 00:00 UTC
    uint32_t nanoseconds;
};
// 0, or -1 for another clock.
// clock: target::kRealTimeClock: there is no other.
int32_t clock_gettime(int32_t clock, TimeSpec* time);
int32_t clock_getres(int32_t clock, TimeSpec* resolution);
}

// For tests. HoldClock(true) stops all clocks: from then on only AdvanceClock moves them, and waits with
// a limit last until it does. AdvanceClock moves ticks, time stamps and the real time forward at once,
// and every wait whose time is up then returns. It also works while the clocks run.
//
//     HoldClock(true);
//     std::thread waiter([&] { result = semTake(signal, 50); });
//     AwaitTimedWaits(1);     // the waiter has begun to wait
//     AdvanceClock(49);       // it still waits
//     AdvanceClock(1);        // now it returns with kObjTimeout
TEST_API void HoldClock(bool held);
TEST_API void AdvanceClock(uint32_t periodMs);
TEST_API void SetTimeOfDay(int32_t secondsLater);  // later than it was; only the real time, as when a person sets the clock
TEST_API void AwaitTimedWaits(uint32_t count);  // returns once so many tasks wait with a limit or sleep
