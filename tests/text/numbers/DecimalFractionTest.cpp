#include "text/strings/JQSubString.h"
#include "text/times/TimeManager.h"
#include <gtest/gtest.h>

TEST(DecimalFraction, RoundsAsCoarselyAsItAlwaysDid)
{
    constexpr uint64_t half = 1ull << 63;
    const struct {
        uint64_t fraction;
        int32_t digits;
        std::string text;
    } cases[] = {
        {half, 1, "0.5"},
        {half, 0, "0."},
        {0, 3, "0.000"},
        {ATime128(0.0005).GetFraction(), 3, "0.001"},  // 0.0005 + 0.00098
        {ATime128(0.1).GetFraction(), 6, "0.100000"},
        {~0ull, 3, "0.999"},  // not carried
        {half, 25, "0.5000000000000000000000000"},
    };
    for (const auto& c : cases) {
        JQLocalString text;
        ASSERT_EQ(FractionToDecimalDigits(c.fraction, c.digits, &text), kNoErr);
        std::string made;
        ASSERT_EQ(text.ToStdString(&made), kNoErr);
        EXPECT_EQ(made, c.text);
    }
    JQLocalString text;
    EXPECT_EQ(FractionToDecimalDigits(half, 1, nullptr), kArgErr);
    EXPECT_EQ(FractionToDecimalDigits(half, -1, &text), kArgErr);
    EXPECT_EQ(FractionToDecimalDigits(half, INT32_MAX, &text), kArgErr);
}

TEST(DecimalFraction, IsReadBehindTheDecimalPoint)
{
    const struct {
        const char* text;
        int32_t err;
        double fraction;
        ptrdiff_t length;
    } cases[] = {
        {".5", 0, 0.5, 2},       {" \t.25 s", 0, 0.25, 5}, {".999999999999999999999999", 0, 1, 25}, {".0", 0, 0, 2},
        {"5", 1, -1, 0},         {".", 1, -1, 0},          {".x", 1, -1, 0},                        {"", 1, -1, 0},
    };
    for (const auto& c : cases) {
        const auto* start = reinterpret_cast<const uint8_t*>(c.text);
        const uint8_t* cursor = start;
        uint64_t fraction = 0;
        EXPECT_EQ(ParseDecimalFraction(&cursor, start + std::string(c.text).size(), &fraction), c.err) << c.text;
        EXPECT_EQ(cursor - start, c.length) << c.text;
        if (!c.err) {
            EXPECT_NEAR(double(fraction) * 0x1p-64, c.fraction, 1e-16) << c.text;
        }
    }
}
