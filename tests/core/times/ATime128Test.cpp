/*
 * These tests cover a time of 128 bits: 64 bits of signed seconds followed by 64 bits of fraction,
 * given as four words from high to low. The fraction always counts upwards, also for negative
 * times. Conversions from doubles stop at the ends of the range, while additions wrap around.
 */
#include "core/times/Clock.h"
#include <cmath>
#include <gtest/gtest.h>
#include <limits>

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr ATime128 kLargest(0x7FFFFFFF, ~0u, ~0u, ~0u), kSmallest(0x80000000, 0, 0, 0);

TEST(ATime128, ComesFromAndBecomesADouble)
{
    // A negative time is the next lower whole second plus a fraction: -0.25 is -1 + 0.75, so the
    // seconds are all ones and the fraction is 0xC0000000.
    const struct {
        double seconds;
        ATime128 t;
    } exact[] = {
        {0, ATime128()},
        {1.5, ATime128(0, 1, 0x80000000, 0)},
        {-0.25, ATime128(~0u, ~0u, 0xC0000000, 0)},
        {-1, ATime128(~0u, ~0u, 0, 0)},
        {0x1p-64, ATime128(0, 0, 0, 1)},
        {0x1p40 + 0x1p-12, ATime128(0x100, 0, 0x00100000, 0)},
        {-0x1p63, kSmallest},
    };
    for (const auto& c : exact) {
        EXPECT_EQ(ATime128(c.seconds), c.t) << c.seconds;
        EXPECT_EQ(double(c.t), c.seconds);
    }
    // 2 to the power of 63 is the first whole second that doesn't fit. A NaN goes to the end that
    // its sign bit points to.
    for (const double tooLate : {kInfinity, kNaN, 0x1p63, 1e300})
        EXPECT_EQ(ATime128(tooLate), kLargest) << tooLate;
    for (const double tooEarly : {-kInfinity, std::copysign(kNaN, -1), -1e300})
        EXPECT_EQ(ATime128(tooEarly), kSmallest) << tooEarly;
    EXPECT_EQ(ATime128(-3.0, 0.25), ATime128(-2.75));
}

TEST(ATime128, CarriesAndBorrowsBetweenFractionAndSeconds)
{
    const ATime128 a(0, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF), smallestStep(0, 0, 0, 1);
    // The carry has to run through all three lower words into the high one.
    EXPECT_EQ(a + smallestStep, ATime128(1, 0, 0, 0));
    EXPECT_EQ(ATime128(1, 0, 0, 0) - smallestStep, a);
    EXPECT_EQ(ATime128() - ATime128(0.75), ATime128(-0.75));
    EXPECT_EQ(kLargest + smallestStep, kSmallest);
}

TEST(ATime128, IsOrderedByItsSignedSeconds)
{
    // Each entry is later than the one before, so the indexes give the expected answers. The entry
    // with 0x80000000 in its second word shows that only the high word has a sign.
    const ATime128 ordered[] = {kSmallest, ATime128(-0.25), ATime128(), ATime128(0, 0, 0, 1), ATime128(0, 0, 1, 0),
                                ATime128(0, 0x80000000, 0, 0), ATime128(1, 0, 0, 0), kLargest};
    for (size_t i = 0; i < std::size(ordered); ++i)
        for (size_t j = 0; j < std::size(ordered); ++j) {
            EXPECT_EQ(ATimeIsLess(ordered[i], ordered[j]), i < j) << i << ' ' << j;
            EXPECT_EQ(ATimeIsEqual(ordered[i], ordered[j]), i == j) << i << ' ' << j;
        }
}

TEST(ATime128, GivesItsParts)
{
    ATime128 t(0xFFFFFFFE, 2, 0x40000000, 4);
    int32_t secondsHigh;
    uint32_t fractionLow;
    // Parts that aren't wanted may be null.
    t.Get(&secondsHigh, nullptr, nullptr, &fractionLow);
    EXPECT_EQ(secondsHigh, -2);
    EXPECT_EQ(fractionLow, 4u);
    // The high word is -2, so the seconds are -2 * 2^32 + 2 = -8589934590.
    EXPECT_EQ(t.GetSeconds(), -0x1FFFFFFFE);
    EXPECT_EQ(t.GetSeconds32(), 2u);
    EXPECT_EQ(ATime128WholeSeconds(t), -double(0x1FFFFFFFE));
    t.SetFraction(0x8000000000000000);
    EXPECT_EQ(ATime128FractionAsDouble(t), 0.5);
    // As a double, the largest fraction would round up to 1, which would be a whole second too
    // many.
    t.SetFraction(~0ull);
    EXPECT_LT(ATime128FractionAsDouble(t), 1);
}

TEST(ATime128, ComesFromFileTimes)
{
    // 2009-07-25 23:00:00 UTC
    constexpr uint64_t ticks = 128930364000000000;
    // File times count 100 ns from 1601: 12893036400 seconds less the 9561628800 between 1601 and
    // 1904 make 3331407600.
    EXPECT_EQ(FileTimeToATime128(uint32_t(ticks >> 32), uint32_t(ticks)), ATime128::FromParts(3331407600, 0));
    EXPECT_EQ(FileTimeToATime128(0, 0), ATime128(-9561628800.0));
}

TEST(ATime128, IsPinnedToWhatTextCanSay)
{
    for (const auto& [t, pinned] : {std::pair(ATime128(0), ATime128(0)), {kSmallest, kMinParsedTime},
                                    {kLargest, kMaxParsedTime}, {kMinParsedTime, kMinParsedTime}}) {
        ATime128 changed = t;
        // Returns true only if the time had to be changed, so a time right at the limit gives
        // false.
        EXPECT_EQ(PinToParsedTimeRange(&changed), t != pinned);
        EXPECT_EQ(changed, pinned);
    }
}
