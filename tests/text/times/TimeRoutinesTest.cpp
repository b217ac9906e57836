/*
 * Checks the conversion between 128-bit times and plain numbers, and comparing, adding and
 * subtracting them. Operands are passed as a type number and a pointer, where 84 marks a time, so
 * a number that does not fit its pointer is not noticed by the compiler. The last argument of
 * ConvertTime gives the direction: 0 writes the number, 1 writes the time.
 */
#include "text/times/TimeRoutines.h"
#include "support/DebugLines.h"
#include <cmath>
#include <gtest/gtest.h>

static ATime128 At(int64_t seconds, uint64_t fraction = 0) { return ATime128::FromParts(seconds, fraction); }
// The fraction counts in units of 2^-64 seconds, so the top bit alone is half a second.
constexpr uint64_t kHalf = 0x8000000000000000;

TEST(ConvertTime, PinsTimesToTheNumbersRange)
{
    // Values beyond the range end at its limit: 300 gives 127 in type 1 and 255 in type 5. But
    // 0x100000005 gives 5 in type 2, its low 32 bits, and not 32767.
    const struct { ATime128 time; int16_t type; int64_t number; } cases[] = {
        {At(300), 1, 127}, {At(300), 5, 255}, {At(-5), 6, 0}, {At(-40000), 2, -32768}, {At(0x100000005), 2, 5},
        {At(-2, kHalf), 3, -2}, {At(-1), 8, 0}, {At(0x123456789A), 4, 0x123456789A}, {At(0x123456789A), 8, 0x123456789A},
    };
    for (const auto& c : cases) {
        union { int8_t i8; int16_t i16; int32_t i32; int64_t i64; uint8_t u8; uint16_t u16; } number;
        ATime128 time = c.time;
        ConvertTime(&time, c.type, &number, 0);
        // Indexed by the type number; 0 and 7 are fillers, and 8 shares the 64-bit value with 4.
        const int64_t values[] = {0, number.i8, number.i16, number.i32, number.i64, number.u8, number.u16, 0, number.i64};
        EXPECT_EQ(values[c.type], c.number) << c.type;
    }
    DebugLines reports;
    int32_t kept = 7;
    ATime128 time = At(1);
    ConvertTime(&time, 12, &kept, 0);
    EXPECT_EQ(kept, 7);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{kDWarn, "Conversion from timestamp to 12 type not supported"}}));
}

TEST(ConvertTime, TakesNumbersAsSeconds)
{
    ATime128 time;
    uint64_t large = UINT64_MAX;
    ConvertTime(&time, 8, &large, 1);
    EXPECT_EQ(time, At(INT64_MAX));
    double infinity = INFINITY;
    ConvertTime(&time, 11, &infinity, 1);
    EXPECT_EQ(time, At(0x7FFFFFFF00000000));
    // The fraction always counts upwards, so -0.5 is -1 second plus a half.
    const struct { double number; ATime128 time; } cases[] = {{0.5, At(0, kHalf)}, {-0.5, At(-1, kHalf)}, {0, At(0)}, {3, At(3)}};
    for (auto c : cases)
        for (const int16_t type : {10, 11}) {
            ConvertTime(&time, type, &c.number, 1);
            EXPECT_EQ(time, c.time) << c.number;
        }
}

TEST(TimeRoutines, CompareAddAndSubtract)
{
    const ATime128 time = At(10, kHalf), other = At(8);
    const double half = 0.5;
    const int8_t ten = 10;
    EXPECT_EQ(CmpTime(84, &time, 84, &time), 0);
    EXPECT_EQ(CmpTime(84, &time, 1, &ten), 1);
    EXPECT_EQ(CmpTime(10, &half, 1, &ten), -1);
    ATime128 result;
    AddAbsTime(&time, 10, &half, &result);
    EXPECT_EQ(result, At(11));
    SubAbsTime(&time, 1, &ten, &result);
    EXPECT_EQ(result, At(0, kHalf));
    // Subtracting a number gives a time, but subtracting a time gives a double, so the result
    // pointer must fit the second type: 10.5 - 8 is 2.5.
    double seconds = 0;
    SubAbsTime(&time, 84, &other, &seconds);
    EXPECT_EQ(seconds, 2.5);
    const DebugLines lines;
    EXPECT_EQ(CmpTime(84, &time, 99, &time), 1);
}
