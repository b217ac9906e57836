/*
 * Checks that the tick count, the 64-bit time stamp and the real-time clock move by the same span,
 * and that timed waits follow them. Two tests hold the clock, so time passes there through
 * AdvanceClock alone; the last test lets it run and can therefore only check a lower bound.
 */
#include "platform/Clock.h"
#include "platform/Semaphores.h"
#include "platform/Tasks.h"
#include "support/HeldClock.h"
#include <atomic>
#include <gtest/gtest.h>
#include <thread>

TEST(Clock, AllClocksMoveTogetherWhenHeld)
{
    const HeldClock held;
    uint32_t ticks = tickGet();
    uint64_t stamp = fqTimestamp64();
    target::TimeSpec before, after;
    ASSERT_EQ(target::clock_gettime(target::kRealTimeClock, &before), 0);
    EXPECT_GT(before.seconds, 1700000000u);
    AdvanceClock(90500);
    EXPECT_EQ(tickGet() - ticks, 90500u);
    EXPECT_EQ(fqTimestamp64() - stamp, fqTimestampFreq() * 905 / 10);
    ASSERT_EQ(target::clock_gettime(target::kRealTimeClock, &after), 0);
    // The difference includes the seconds because the nanoseconds start again each second: 90500
    // ticks at 1000 a second are 90.5 s.
    EXPECT_EQ((after.seconds - before.seconds) * 1000000000ll + after.nanoseconds - before.nanoseconds, 90500000000);
    EXPECT_EQ(target::clock_gettime(7, &after), -1);
    EXPECT_EQ(sysClkRateGet(), 1000);
}

TEST(Clock, TimedWaitsEndWhenTheClockReachesThem)
{
    HoldClock(true);
    SEM_ID signal = semBCreate(kSemQueueFifo, kSemEmpty);
    std::atomic<int> error = 0, slept = 0;
    std::thread waiter([&] { semTake(signal, 50); error = errnoGet(); });
    std::thread sleeper([&] { taskDelay(51); slept = 1; });
    // Both threads must already be waiting here; a late one would count its ticks from a later
    // start.
    AwaitTimedWaits(2);
    AdvanceClock(49);
    AwaitTimedWaits(2);
    EXPECT_EQ(error, 0);
    AdvanceClock(1);
    waiter.join();
    EXPECT_EQ(error, kObjTimeout);
    EXPECT_EQ(slept, 0);
    HoldClock(false);  // from here on, the time passes by itself
    sleeper.join();
    EXPECT_EQ(slept, 1);
}

TEST(Clock, DelaysLastAsManyTicks)
{
    uint32_t start = tickGet();
    taskDelay(3);
    EXPECT_GE(tickGet() - start, 3u);
}
