/*
 * Checks the objects that read and write numbers in a given byte order. The non-swapping and the
 * native one take the highest byte first here, the swapping one takes the lowest first. Callers
 * get them from getters or by a selector number.
 */
#include "text/streams/Endianizer.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

namespace {

// Each byte equals its index, so a byte that lands in the wrong place shows up by its value.
const uint8_t kData[17] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
const uint8_t* const kOdd = kData + 1;  // the data needn't be aligned

TEST(Endianizer, ReadsSingleValues)
{
    const uint8_t minusTwo[] = {0xFF, 0xFE};
    // The same two bytes give 0xFFFE, which is -2, or swapped 0xFEFF, which is -257. Both need the
    // sign to be extended.
    EXPECT_EQ(GetNonSwappingEndianizer()->ReadAWord(minusTwo), -2);
    EXPECT_EQ(GetSwappingEndianizer()->ReadAWord(minusTwo), -257);
    EXPECT_EQ(GetNativeEndianizer()->ReadALong(kOdd), 0x01020304);
    EXPECT_EQ(GetSwappingEndianizer()->ReadALong(kOdd), 0x04030201);
}

TEST(Endianizer, ReversesAllSixteenBytes)
{
    uint8_t value[16], back[16];
    GetSwappingEndianizer()->Read16ByteVal(kOdd, value);
    for (int i = 0; i < 16; i++)
        EXPECT_EQ(value[i], 16 - i);
    GetSwappingEndianizer()->Write16ByteVal(value, back);
    EXPECT_EQ(memcmp(back, kOdd, 16), 0);
    GetNonSwappingEndianizer()->Read16ByteVal(kOdd, value);
    EXPECT_EQ(memcmp(value, kOdd, 16), 0);
}

TEST(Endianizer, KnowsWhatItIs)
{
    EXPECT_FALSE(GetNonSwappingEndianizer()->IsSwapping());
    EXPECT_TRUE(GetSwappingEndianizer()->IsSwapping());
    EXPECT_FALSE(GetNativeEndianizer()->IsSwapping());
}

TEST(Endianizer, IsChosenByNumber)
{
    DebugLines lines;
    EXPECT_EQ(EndianizerFromSelector(0), GetNonSwappingEndianizer());
    EXPECT_EQ(EndianizerFromSelector(1), GetNativeEndianizer());
    EXPECT_EQ(EndianizerFromSelector(2), GetSwappingEndianizer());
    EXPECT_TRUE(lines.Take().empty());
    // An unknown number still gives a usable object, the non-swapping one, but leaves one debug
    // line.
    EXPECT_EQ(EndianizerFromSelector(3), GetNonSwappingEndianizer());
    EXPECT_EQ(lines.Take().size(), 1u);
}

}  // namespace
