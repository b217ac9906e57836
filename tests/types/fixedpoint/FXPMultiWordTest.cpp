/*
 * Checks integers made of 32-bit words, lowest word first, from construction through shifts to the
 * conversion into an FXP. The tests build their input from lists of words and compare either the
 * resulting words, which have no zero words at the top unless the number is 0, or the text from
 * Shown.
 */
#include "types/fixedpoint/FXPMultiWord.h"
#include "types/fixedpoint/FixedPointText.h"
#include <gtest/gtest.h>

using Words = std::vector<uint32_t>;

static FXPMultiWord Of(const Words& words)
{
    // Starts with the top word and moves up by 32 bits for each lower one, so {0, 1} becomes 2^32.
    // The list must not be empty.
    FXPMultiWord integer(words.back());
    for (auto word = words.rbegin() + 1; word != words.rend(); ++word)
        integer.ShiftLeft(32).Add(int32_t(*word >> 1)).Add(int32_t(*word - (*word >> 1)));
    return integer;
}

TEST(FXPMultiWord, HoldsAnySize)
{
    EXPECT_EQ(FXPMultiWord(0).Words(), Words({0}));
    EXPECT_EQ(FXPMultiWord(1ull << 32).Words(), Words({0, 1}));
    EXPECT_EQ(FXPMultiWord(1, 32).Words(), Words({0, 1}));
    EXPECT_EQ(FXPMultiWord(1ull << 31, 1).Words(), Words({0, 1}));
    // 68 is two whole words and four bits, so two zero words come first and the 64 ones spread
    // over three more.
    EXPECT_EQ(FXPMultiWord(0xFFFFFFFFFFFFFFFF, 68).Words(), Words({0, 0, 0xFFFFFFF0, 0xFFFFFFFF, 0xF}));
    EXPECT_EQ(FXPMultiWord(~0ull).Add(1).Words(), Words({0, 0, 1}));
    EXPECT_EQ(FXPMultiWord(5).Add(0).Words(), Words({5}));
}

TEST(FXPMultiWord, ShiftsRight)
{
    // A shift by 36 drops one word and then four bits: 0x45 and 0x23 leave 0x4 and 0x50000002. An
    // arithmetic shift repeats the top bit, but a shift by the full 64 bits still gives 0.
    const struct {
        Words words;
        int32_t count;
        bool arithmetic;
        Words shifted;
    } cases[] = {
        {{1}, 32, false, {0}},
        {{0, 1}, 32, false, {1}},
        {{0x80000000}, 4, true, {0xF8000000}},
        {{0x80000000}, 4, false, {0x08000000}},
        {{1, 0x80000000}, 64, true, {0}},
        {{1, 2}, 1000, false, {0}},
        {{0x10, 0x23, 0x45}, 36, false, {0x50000002, 0x4}},
        {{7, 8}, 0, false, {7, 8}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Of(c.words).ShiftRight(c.count, c.arithmetic).Words(), c.shifted) << c.count;
}

TEST(FXPMultiWord, FitsIntoAWord)
{
    // The first flag reads the words as two's complement, so 0xFF in 8 bits is -1. With the second
    // flag they are a magnitude to negate, so 3 becomes -3 and needs a third bit. With one bit
    // allowed behind the point, 5 in 3/1 is 1.25, a tie that goes to the even 1.0.
    const struct {
        Words words;
        FXPTextFormat format;
        const char* shown;
    } cases[] = {
        {{3}, {2, 2, false, false}, "3 2/2u"},
        {{3}, {2, 2, true, true}, "-3 3/3s"},
        {{2}, {2, 2, true, true}, "-2 2/2s"},
        {{0xFF}, {8, 8, true, false}, "-1 8/8s"},
        {{0x7F}, {8, 8, true, false}, "127 8/8u"},
        {{1, 0, 0x20}, {70, 70, false, false}, "9223372036854775808 64/70u"},
        {{0xFFFFFFFF, 0xFFFFFFFF, 1}, {65, 65, false, false}, "9223372036854775808 64/66u"},  // rounding needs one more bit
        {{1, 0, 1}, {65, 65, true, true}, "-4611686018427387904 64/66s"},
        {{0, 0x80000000}, {64, 64, true, true}, "-9223372036854775808 64/64s"},
        // These formats limit the number of bits behind the point.
        {{5}, {3, 1, false, false, 1}, "2 2/1u"},
        {{7}, {3, 1, false, false, 1}, "2 2/2u"},
        {{7}, {4, 2, true, true, 1}, "-4 3/2s"},
        {{5}, {3, 1, false, false, 2}, "5 3/1u"},
        {{5}, {3, -4, false, false, 9}, "5 3/-4u"},
    };
    for (const auto& c : cases) {
        FXPMultiWord integer = Of(c.words);
        EXPECT_EQ(Shown(FXPFromMultiWord(integer, c.format)), c.shown) << c.words[0] << " " << c.format.wordLength;
    }
}
