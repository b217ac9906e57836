/*
 * Checks the target's big-endian words, 4-byte pointers, unsigned plain char and trigonometric
 * functions.
 */
#include <gtest/gtest.h>
#include <bit>
#include <cmath>

TEST(Target, IsBigEndianWith32BitPointers)
{
    EXPECT_EQ(sizeof(void*), 4u);
    EXPECT_EQ(std::endian::native, std::endian::big);
    EXPECT_GT(char(-1), 0);
}

TEST(Target, HasTheWholeMathLibrary)
{
    // Being volatile, the value can't be folded into the calls at compile time.
    volatile double x = 0.5;
    EXPECT_DOUBLE_EQ(std::sin(x) / std::cos(x), std::tan(x));
    EXPECT_DOUBLE_EQ(std::atan2(x, x), std::acos(-1) / 4);
}
