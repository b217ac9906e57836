/*
 * These tests cover events, sleeps and events with a movable deadline. Most timed cases hold the
 * clock: a second thread starts to wait, AwaitTimedWaits() makes sure that it does, and only then
 * does the test advance the clock. Advancing earlier would let time pass before the wait had
 * begun. Long waits therefore take no real time, and their lengths can be checked to the
 * millisecond.
 */
#include "core/threads/ThEvent.h"
#include "support/DebugLines.h"
#include "support/HeldClock.h"
#include "core/times/Clock.h"
#include <gtest/gtest.h>
#include <thread>

namespace {

struct Event {
    ThEvent event;
    explicit Event(int32_t signalled = 0) { EXPECT_EQ(ThEventCreate(&event, 0, signalled), kNoErr); }
    ~Event() { ThEventDestroy(event); }
    operator ThEvent() const { return event; }
};

TEST(ThEvent, LetsOneWaitPassForEachSignal)
{
    Event event, signalled(1);
    EXPECT_EQ(ThEventWaitWithTimeout(event, 0), kTimeoutErr);
    EXPECT_EQ(ThEventWaitWithTimeout(signalled, 0), kNoErr);
    // Nobody waits, so both calls return 0. The two signals count as one: the next wait passes and
    // the one after it times out.
    EXPECT_EQ(ThEventSignal(event), 0);
    EXPECT_EQ(ThEventSignal(event), 0);
    EXPECT_EQ(ThEventWait(event), kNoErr);
    EXPECT_EQ(ThEventWaitWithTimeout(event, 0), kTimeoutErr);
    ThEventSignal(event);
    // Returns whether a signal was pending, and removes it.
    EXPECT_EQ(ThEventReset(event), 1);
    EXPECT_EQ(ThEventReset(event), 0);
    EXPECT_EQ(ThEventWaitWithTimeout(event, 0), kTimeoutErr);
}

TEST(ThEvent, WakesAWaiterAndSaysSo)
{
    Event event;
    MgErr err = -1;
    HeldClock clock;
    std::thread waiter([&] { err = ThEventWaitWithTimeout(event, 1000); });
    // Without this, the signal could come before the wait and would return 0 instead of 1.
    AwaitTimedWaits(1);
    EXPECT_EQ(ThEventSignal(event), 1);
    waiter.join();
    EXPECT_EQ(err, kNoErr);
}

TEST(ThEvent, WaitsAsLongAsItWasTold)
{
    // Each wait must still last after the early part and end one millisecond later. The largest
    // value checks that the deadline isn't cut short or overflowed.
    struct { int32_t ms; uint32_t early; } cases[] = {{50, 49}, {3'000'000, 2'999'999}, {INT32_MAX, INT32_MAX - 1}};
    HeldClock clock;
    Event event;
    for (const auto& c : cases) {
        MgErr err = -1;
        std::atomic<bool> done = false;
        std::thread waiter([&] { err = ThEventWaitWithTimeout(event, c.ms); done = true; });
        AwaitTimedWaits(1);
        AdvanceClock(c.early);
        // After the clock has moved, the thread has to be in a timed wait again before its result
        // is looked at.
        AwaitTimedWaits(1);
        EXPECT_FALSE(done);
        AdvanceClock(1);
        waiter.join();
        EXPECT_EQ(err, kTimeoutErr);
    }
}

TEST(ThEvent, PumpsWhileItWaits)
{
    // Static, because the pump is a plain function pointer and can't capture anything.
    static int32_t pumped;
    static ThEvent event;
    pumped = 0;
    Event owned;
    event = owned;
    HeldClock clock;
    std::thread waiter([] {
        ThPumpProc pump = [](int32_t arg) {
            pumped += arg;
            if (pumped == 6)
                ThEventSignal(event);
        };
        // Each pump call adds 2, so the third one makes 6 and signals the event. The clock
        // advances only twice by 30, so one of the three calls doesn't wait for it.
        EXPECT_EQ(ThEventWaitAndPump(event, pump, 30, 2), kNoErr);
    });
    AwaitTimedWaits(1);
    AdvanceClock(30);
    AwaitTimedWaits(1);
    AdvanceClock(30);
    waiter.join();
    EXPECT_EQ(pumped, 6);
}

TEST(ThEvent, RefusesWhatIsNone)
{
    DebugLines lines;
    // Signal, reset and wait refuse null without a word, while destroying null gives a warning.
    EXPECT_EQ(ThEventSignal(nullptr), 0);
    EXPECT_EQ(ThEventReset(nullptr), 0);
    EXPECT_EQ(ThEventWait(nullptr), kArgErr);
    EXPECT_EQ(lines.Take().size(), 0u);
    ThEventDestroy(nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Bad ThEvent in ThEventDestroy()"}}));
    // Zeroed memory lacks the verifier that a real event carries.
    int32_t noEvent[4] = {};
    EXPECT_EQ(ThEventSignal(reinterpret_cast<ThEvent>(noEvent)), 0);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDAbort, "Bad verifier in event."}}));
}

// Runs the wait on another thread and advances the clock step by step. Returns the milliseconds that the wait took.
template <class WaitFor> uint32_t Measure(WaitFor wait, std::initializer_list<uint32_t> steps)
{
    // The clock is held, so the difference is just the sum of the steps that passed before the
    // wait returned.
    uint32_t start = MilliSecs(), end = 0;
    std::thread waiter([&] { wait(); end = MilliSecs(); });
    for (uint32_t step : steps) {
        AwaitTimedWaits(1);
        AdvanceClock(step);
    }
    waiter.join();
    return end - start;
}

TEST(ThSleep, IsNeverShorterThanAsked)
{
    HeldClock clock;
    // One millisecond is added, because the current one may be nearly over. After the step of 5
    // the thread must still sleep.
    EXPECT_EQ(Measure([] { ThSleep(5); }, {5, 1}), 6u);
    ThSleep(0);
}

TEST(ThSleepUntil, EndsWhenTheClockShowsTheMoment)
{
    HeldClock clock;
    EXPECT_EQ(Measure([] { ThSleepUntil(MilliSecs() + 3, MilliSecs()); }, {2, 1}), 3u);
    // The moment 10 is already past at 11, so the call returns 11 without waiting.
    EXPECT_EQ(ThSleepUntil(10, 11), 11u);
}

TEST(ThTmoEvent, ReturnsAtTheLatestDeadlineSet)
{
    ThTmoEvent event;
    ASSERT_EQ(ThTmoEventCreate(&event), kNoErr);
    HeldClock clock;
    uint32_t now = MilliSecs();
    ThTmoEventSetTime(event, now + 200);
    EXPECT_EQ(Measure([=] { ThTmoEventWait(event); }, {199, 1}), 200u);
    ThTmoEventWait(event);  // returns at once: the time is still past

    now = MilliSecs();
    // With 0 there is no deadline yet, so the wait goes on until the other thread sets one. It
    // doesn't matter which of the two threads comes first.
    ThTmoEventSetTime(event, 0);
    std::thread earlier([=] { ThTmoEventSetTime(event, now + 50); });
    EXPECT_EQ(Measure([=] { ThTmoEventWait(event); }, {49, 1}), 50u);
    earlier.join();

    now = MilliSecs();
    ThTmoEventSetTime(event, now + 10);
    std::thread waiter([=] { ThTmoEventWait(event); EXPECT_EQ(MilliSecs() - now, 30u); });
    AwaitTimedWaits(1);
    // Moves the deadline from 10 to 30 during the wait. At 10 the old one passes and the thread
    // waits on, at 29 it still waits, and at 30 it returns.
    ThTmoEventSetTime(event, now + 30);
    for (const uint32_t step : {10, 19, 1}) {
        AwaitTimedWaits(1);
        AdvanceClock(step);
    }
    waiter.join();

    DebugLines lines;
    ThTmoEventSetTime(nullptr, 1);
    ThTmoEventWait(nullptr);
    ThTmoEventDestroy(nullptr);
    int32_t noEvent[4] = {};
    ThTmoEventDestroy(reinterpret_cast<ThTmoEvent>(noEvent));
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Bad ThTmoEvent in ThTmoEventDestroy()"}}));
    ThTmoEventDestroy(event);
}

// Two threads pass a turn back and forth. If a signal were lost, both would wait for ever.
TEST(ThEvent, LosesNoSignal)
{
    Event ping, pong;
    std::thread other([&] {
        for (int i = 0; i < 2000; i++) {
            EXPECT_EQ(ThEventWait(ping), kNoErr);
            ThEventSignal(pong);
        }
    });
    for (int i = 0; i < 2000; i++) {
        ThEventSignal(ping);
        EXPECT_EQ(ThEventWait(pong), kNoErr);
    }
    other.join();
}

}  // namespace
