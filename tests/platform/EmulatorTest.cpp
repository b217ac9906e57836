#include <gtest/gtest.h>
#include <bit>

TEST(Target, IsBigEndianWith32BitPointers)
{
    EXPECT_EQ(sizeof(void*), 4u);
    EXPECT_EQ(std::endian::native, std::endian::big);
    EXPECT_GT(char(-1), 0);
}
