/*
 * Drives the countdown manager, mostly with the clock held still, so that ticks come exactly when
 * a test advances it. The fixture supplies the interval through gTimerImports and a tick procedure
 * that signals gTicked. A test then starts the manager, waits until its thread sleeps, moves the
 * clock and awaits the signal.
 */
#include "core/signals/CountDown.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "core/threads/TimerImports.h"
#include "platform/Clock.h"
#include "support/DebugLines.h"
#include <atomic>
#include <gtest/gtest.h>
#include <thread>

namespace {

std::atomic<int32_t> gInterval;
ThEvent gTicked;

MgErr Setting(QuadChar type, ConstPStr name, void* value)
{
    EXPECT_EQ(type, MakeQuadChar("I32 "));
    // The name is a Pascal string: its length is in the first byte, the text follows.
    EXPECT_EQ(std::string((const char*)name + 1, name[0]), "CDIntervalTicks");
    *static_cast<int32_t*>(value) = gInterval;
    return kNoErr;
}

class CountDownTest : public testing::Test {
protected:
    CountDownTest()
    {
        gTimerImports.getSetting = Setting;
        EXPECT_EQ(ThEventCreate(&gTicked, 0, 0), kNoErr);
        CDMgrSetProc([] { ThEventSignal(gTicked); });
    }
    ~CountDownTest()
    {
        CDMgrSetSecondRegister(nullptr);  // the register belongs to the test: it must not be counted down once the clock runs again
        HoldClock(false);
        CDMgrFinish();
        CDMgrSetProc(nullptr);
        ThEventDestroy(gTicked);
        gTimerImports = {};
    }

    void AwaitTick() { EXPECT_EQ(ThEventWait(gTicked), kNoErr); }
};

TEST_F(CountDownTest, TicksAtItsInterval)
{
    HoldClock(true);
    // The settings 0 and -5 both give 55: the clock moves 54 without a tick, and 1 more brings it.
    struct { int32_t setting, interval; } cases[] = {{10, 10}, {-5, 55}, {0, 55}};
    for (const auto& c : cases) {
        gInterval = c.setting;
        ASSERT_EQ(CDMgrInit(), kNoErr);
        AwaitTimedWaits(1);
        AdvanceClock(c.interval - 1);
        // The ticker waiting again proves that it has seen the new time, so a missing tick is not
        // just a late one.
        AwaitTimedWaits(1);
        EXPECT_EQ(ThEventReset(gTicked), 0);
        AdvanceClock(1);
        AwaitTick();
        EXPECT_EQ(CDMgrFinish(), kNoErr);
    }
}

TEST_F(CountDownTest, RegistersStopAtZero)
{
    HoldClock(true);
    uint32_t second = 1;
    gInterval = 5;
    CDMgrSetRegister(3);
    CDMgrSetSecondRegister(&second);
    ASSERT_EQ(CDMgrInit(), kNoErr);
    // The registers are read right after the signal, so they must be counted down before the
    // procedure is called. The second reaches 0 on the first tick and stays there.
    for (uint32_t expected : {2, 1, 0, 0}) {
        AwaitTimedWaits(1);
        AdvanceClock(5);
        AwaitTick();
        EXPECT_EQ(CDMgrGetRegister(), expected);
        EXPECT_EQ(second, 0u);
    }
    CDMgrSetRegister(9);
    ResetCountDownRegCallback();
    EXPECT_EQ(CDMgrGetRegister(), 0u);
}

TEST_F(CountDownTest, ReportsTheRaisedPriorityAtEachStart)
{
    int32_t old;
    EXPECT_EQ(ThSetSystemPriority(kThVeryHigh, nullptr, &old), kNoErr);
    gTimerImports.hardWaitVeryHigh = [] { return 1; };
    DebugLines lines;
    ASSERT_EQ(CDMgrInit(), kNoErr);
    ASSERT_EQ(CDMgrInit(), kNoErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
        {kDPrintf, "change system priority " + std::to_string(old) + " to 14 for HardWaitVeryHigh"},
        {kDPrintf, "change system priority 14 to 14 for HardWaitVeryHigh"}}));
    EXPECT_EQ(ThSetSystemPriority(kThVeryHigh, &old, nullptr), kNoErr);
}

TEST_F(CountDownTest, GivesUpOnAStalledTicker)
{
    HoldClock(true);
    DebugLines lines;
    // Static, as a lambda without captures uses it, and not destroyed, as the stalled thread may
    // still wait on it after the test.
    static ThEvent never;
    ASSERT_EQ(ThEventCreate(&never, 0, 0), kNoErr);
    CDMgrSetProc([] {
        ThEventSignal(gTicked);
        ThEventWait(never);
    });
    gInterval = 5;
    ASSERT_EQ(CDMgrInit(), kNoErr);
    AwaitTimedWaits(1);
    AdvanceClock(5);
    AwaitTick();
    // CDMgrFinish waits on the held clock itself, so another thread has to move the time once that
    // wait has begun.
    std::thread clock([] {
        AwaitTimedWaits(1);
        AdvanceClock(5500);
    });
    EXPECT_EQ(CDMgrFinish(), kNoErr);
    clock.join();
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "CDMgrFinish: countdown thread stalled"}}));
}

}  // namespace
