#include "support/HeldClock.h"
#include "core/times/Uptime.h"
#include <cmath>
#include <gtest/gtest.h>

// Moves the clock to that many milliseconds after a whole second, give or take a part of one. Returns the new time.
static double AdvanceClockTo(uint32_t milliseconds)
{
    double now;
    GetFloat64Time(&now);
    AdvanceClock(2000 + milliseconds - uint32_t((now - std::floor(now)) * 1000));
    GetFloat64Time(&now);
    return now;
}

TEST(Clocks, RoundToWholeSeconds)
{
    const HeldClock held;
    const double now = AdvanceClockTo(400);
    EXPECT_EQ(TimeInSecs(), uint32_t(now));
    AdvanceClock(200);
    EXPECT_EQ(TimeInSecs(), uint32_t(now) + 1);
    EXPECT_GT(now, double(k1970Time));
}

TEST(Clocks, NeverShowAThousandMilliseconds)
{
    const HeldClock held;
    const uint32_t start = uint32_t(AdvanceClockTo(990));
    for (int32_t i = 0; i < 20; ++i) {
        SecsAndMillis now;
        GetCurrentSecsAndMillis(&now);
        EXPECT_LT(now.millis, 1000);
        EXPECT_NEAR(int32_t((now.seconds - start) * 1000 + now.millis), 990 + i, 1);
        AdvanceClock(1);
    }
}

// Returns a time after the moment at which 32-bit times start again at 0. The clock has to be held.
static ATime128 GoBeyond2040()
{
    ATime128 now;
    for (GetCurrentATime128(&now); now < ATime128(1, 10, 0, 0); GetCurrentATime128(&now))
        AdvanceClock(UINT32_MAX);
    return now;
}

// The 32-bit count of seconds in older interfaces starts again at 0 in February 2040. Time stamps go on.
TEST(Clocks, GoOnBeyond2040)
{
    const HeldClock held;
    const ATime128 now = GoBeyond2040();
    EXPECT_EQ(now.GetSeconds() >> 32, 1);
    EXPECT_NEAR(TimeInSecs(), now.GetSeconds32(), 1);
}

TEST(Clocks, CompareMillisecondsAcrossTheWrap)
{
    EXPECT_EQ(MillisecCmp(5, 0xFFFFFFFB), 10);
    EXPECT_EQ(MillisecCmp(0xFFFFFFFB, 5), -10);
    const HeldClock held;
    const uint32_t start = MilliSecs();
    AdvanceClock(17);
    EXPECT_EQ(MilliSecs() - start, 17u);
}

TEST(Uptime, HasOneTimeOfDayForAMoment)
{
    const HeldClock clock;
    const uint32_t moment = UptimeInSecs(), first = UptimeToSecs(moment);
    EXPECT_NEAR(double(first), double(TimeInSecs()), 1);
    for (int i = 0; i < 30; i++) {
        AdvanceClock(100);
        EXPECT_EQ(UptimeToSecs(moment), first);
        EXPECT_EQ(SecsToUptime(first), moment);
    }
    EXPECT_EQ(SecsToUptime(UptimeToSecs(0) - 100), 0u) << "a time before the start must become 0";
    GoBeyond2040();
    const uint32_t late = UptimeInSecs();
    EXPECT_EQ(SecsToUptime(UptimeToSecs(late)), late);
}
