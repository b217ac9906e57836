/*
 * Checks the conversion of times, the clock counter and the making of GUIDs. ATime128 counts
 * seconds from 1904 with a 64-bit binary fraction, and the tests move between this and other
 * epochs. The counter test holds the clock and advances it by hand, so its differences are exact,
 * and it must release the clock at its end for the tests that follow.
 */
#include "hyx/Guid.h"
#include "hyx/osdep/LocalHost.h"
#include "hyx/osdep/SystemTime.h"
#include "platform/Clock.h"
#include <gtest/gtest.h>
#include <set>
#include <thread>

using namespace fq::hyx;
using namespace fq::hyx::osdep;

// One half and one tenth in units of 2^-64. As the numbers are unsigned, -kTenth is nine tenths.
static constexpr uint64_t kHalf = uint64_t(1) << 63, kTenth = 0x199999999999999A;
static double ToDouble(const ATime128& time) { return double(time.GetSeconds()) + double(time.GetFraction()) * 0x1p-64; }
static ATime128 Seconds(int64_t seconds, uint64_t fraction = 0) { return ATime128::FromParts(seconds, fraction); }

TEST(ConvertTime, CountsUnitsSinceTheEpoch)
{
    // Between 1904 and 1970 lie 24,107 days of 86,400 seconds.
    constexpr int64_t from1970 = 2'082'844'800;
    struct Case { ATime128 time; int32_t epoch; TimeUnit unit; TimeRounding rounding; int64_t count; int32_t status; };
    // The fraction counts upwards for negative times too: from1970 - 3 with kHalf is -2.5 seconds,
    // which becomes -2 both to even and up. With nine tenths it is -2.1, rounded down to -3. The
    // year 1 lies 1903 * 365 + 460 leap days = 695,055 days before 1904. Exactly 30 seconds would
    // be half a minute and go to the even 0, but the smallest fraction more makes it 1. Forty
    // seconds are 4e19 attoseconds, beyond the 64-bit limit of about 9.2e18.
    for (const auto& [time, epoch, unit, rounding, count, status] : {
            Case{Seconds(0), 1970, kSeconds, kRoundToZero, -from1970, 0},
            Case{Seconds(0), 1601, k100Nanoseconds, kRoundToZero, 95'616'288'000'000'000, 0},
            Case{Seconds(0), 1, kDays, kRoundToZero, 695'055, 0},
            Case{Seconds(from1970 + 1, kHalf), 1970, kAttoseconds, kRoundToZero, 1'500'000'000'000'000'000, 0},
            Case{Seconds(from1970 - 1, kHalf), 1970, kMilliseconds, kRoundToZero, -500, 0},
            Case{Seconds(from1970 + 2, kHalf), 1970, kSeconds, kRoundToEven, 2, 0},
            Case{Seconds(from1970 + 3, kHalf), 1970, kSeconds, kRoundToEven, 4, 0},
            Case{Seconds(from1970 - 3, kHalf), 1970, kSeconds, kRoundToEven, -2, 0},
            Case{Seconds(from1970 + 2, kTenth), 1970, kSeconds, kRoundUp, 3, 0},
            Case{Seconds(from1970 - 3, kHalf), 1970, kSeconds, kRoundUp, -2, 0},
            Case{Seconds(from1970 - 3, -kTenth), 1970, kSeconds, kRoundDown, -3, 0},
            Case{Seconds(from1970 + 90), 1970, kMinutes, kRoundToEven, 2, 0},
            Case{Seconds(from1970 + 30, 1), 1970, kMinutes, kRoundToEven, 1, 0},  // slightly more than a half
            // After wrong arguments, the conversion uses 1904, seconds, and the whole part.
            Case{Seconds(5), 2000, kSeconds, kRoundToZero, 5, kTimeArgumentErr},
            Case{Seconds(from1970 + 5), 1970, TimeUnit(17), kRoundToZero, 5, kTimeArgumentErr},
            Case{Seconds(from1970 + 5, kHalf), 1970, kSeconds, TimeRounding(5), 5, kTimeArgumentErr},
            // If these products wrapped, they would still have the right sign.
            Case{Seconds(from1970 + 40), 1970, kAttoseconds, kRoundToZero, INT64_MAX, kTimeOverflowErr},
            Case{Seconds(from1970 - 40), 1970, kAttoseconds, kRoundToZero, INT64_MIN, kTimeOverflowErr},
            Case{Seconds(INT64_MAX, -kTenth), 1601, kSeconds, kRoundToZero, INT64_MAX, kTimeOverflowErr},
            Case{Seconds(INT64_MIN), 1970, kSeconds, kRoundToZero, INT64_MIN, kTimeOverflowErr}}) {
        int32_t found = 0;
        EXPECT_EQ(ConvertTime(time, epoch, unit, rounding, &found), count) << unit;
        EXPECT_EQ(found, status) << unit << " " << count;
        EXPECT_EQ(ConvertTime(time, epoch, unit, rounding), count);
        // An error that is already stored must survive, so several calls can share one variable
        // and keep the first failure.
        found = -1;
        ConvertTime(time, epoch, unit, rounding, &found);
        EXPECT_EQ(found, -1);
    }
}

TEST(CallQPC, CountsUnitsOfTheClock)
{
    HoldClock(true);
    CallQPC counter;
    uint64_t milliseconds = counter.now(1'000'000), fileTime = counter.now(CallQPC::k_FILETIME);
    ATime128 before = CurrentSystemTime();
    AdvanceClock(2500);
    EXPECT_EQ(counter.now(1'000'000) - milliseconds, 2500u);
    // 2.5 seconds in units of 100 nanoseconds.
    EXPECT_EQ(counter.now(CallQPC::k_FILETIME) - fileTime, 25'000'000u);
    EXPECT_NEAR(ToDouble(CurrentSystemTime()) - ToDouble(before), 2.5, 1e-6);
    HoldClock(false);
}

TEST(MakeGUID, GivesEveryThreadOthers)
{
    constexpr size_t kThreads = 4, kEach = 50;
    // All places exist before the threads start, and each thread writes to its own 50, so no lock
    // is needed.
    std::vector<Guid> made(kThreads * kEach);
    std::vector<std::thread> threads;
    for (size_t i = 0; i < kThreads; ++i) {
        threads.emplace_back([&, i] {
            for (size_t k = 0; k < kEach; ++k)
                made[i * kEach + k].create();
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(std::set<Guid>(made.begin(), made.end()).size(), made.size());

    uint8_t address[6];
    GetEthernetAddress(address);
    for (const Guid& guid : made) {
        // Version 1 in the top four bits of data3 marks a GUID made from the time, and the top two
        // bits of data4 give the variant. The last six bytes are the Ethernet address.
        EXPECT_EQ(guid.value().data3 >> 12, 1);
        EXPECT_EQ(guid.value().data4[0] >> 6, 2);
        EXPECT_EQ(memcmp(guid.value().data4 + 2, address, 6), 0);
    }
}

TEST(MakeGUID, CountsFrom1582)
{
    ATime128 before = CurrentSystemTime();
    JQGuidType guid;
    MakeGUID(&guid);
    ATime128 after = CurrentSystemTime();
    // The 60 bits of the time are stored with the lowest part first: 32 bits in data1, 16 in data2
    // and the upper 12 in data3.
    uint64_t time = uint64_t(guid.data3 & 0xFFF) << 48 | uint64_t(guid.data2) << 32 | guid.data1;
    constexpr uint64_t from1582To1601 = 0x146BF33E42C000;  // known from another source: 5748192000000000
    // The count goes from units of 100 nanoseconds to seconds, then from 1601 to 1904.
    double since1904 = double(time - from1582To1601) / 1e7 - 9'561'628'800.0;
    EXPECT_GT(since1904, ToDouble(before) - 0.1);
    EXPECT_LT(since1904, ToDouble(after) + 0.1);
}
