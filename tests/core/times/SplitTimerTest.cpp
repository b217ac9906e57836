/*
 * Checks that steps share one budget of time, that an endless timer keeps going and that a stopped
 * one reports a warning.
 */
#include "core/times/SplitTimer.h"
#include "support/DebugLines.h"
#include "support/HeldClock.h"
#include <gtest/gtest.h>

TEST(SplitTimer, StepsShareTheTime)
{
    const HeldClock clock;
    SplitTimer timer(1000), endless(SplitTimer::kEndless);
    AdvanceClock(400);
    EXPECT_EQ(timer.TimeLeft(), 600);
    EXPECT_EQ(endless.TimeLeft(), -1);
    AdvanceClock(600);
    // 400 + 600 use up the 1000 exactly.
    EXPECT_FALSE(timer.HasTimeLeft());
    EXPECT_TRUE(endless.HasTimeLeft());
}

TEST(SplitTimer, AStoppedOneHasNoTime)
{
    DebugLines lines;
    SplitTimer timer(1000);
    timer.Stop();
    EXPECT_FALSE(timer.HasTimeLeft());
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "SplitTimer::TimeLeft : not running"}}));
}
