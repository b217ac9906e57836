/*
 * Checks a bit vector that works on 32-bit words supplied by its user: access to single bits,
 * shifts, comparison, subtraction and assignment between different lengths. Number supplies the
 * words and fills in a start value, and the tests read results back through GetLow64.
 */
#include "types/fixedpoint/VarBitVector.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

namespace {

template <uint32_t bits> struct Number {
    explicit Number(uint64_t value = 0) : vector(words, bits)
    {
        // Bits of the value beyond the vector's length are dropped, and vector bits from 64 up
        // stay zero.
        for (uint32_t i = 0; i < std::min(bits, 64u); i++)
            vector.SetBit(i, value >> i & 1);
    }
    uint32_t words[VarBitVector::WordsFor(bits) + 1] = {};
    VarBitVector vector;
};

TEST(VarBitVector, KeepsToItsBits)
{
    DebugLines lines;
    Number<40> number(1ull << 39);
    EXPECT_EQ(number.vector.GetLow64(), 1ull << 39);
    EXPECT_FALSE(number.vector.GetBit(40));
    number.vector.SetBit(40, true);
    // One line comes from reading bit 40 and one from writing it, as the last valid bit is 39.
    EXPECT_EQ(lines.Take().size(), 2u);
    // Moves the single set bit 39 out of the vector. It must not survive in the unused part of the
    // second word.
    number.vector <<= 1;
    EXPECT_TRUE(number.vector.IsZero());
    EXPECT_FALSE(VarBitVector().IsZero());
}

TEST(VarBitVector, ShiftsAcrossWords)
{
    // The counts lie around the word borders and go beyond the length. The expected value tests
    // for 64 because C++ doesn't define larger shifts of a uint64_t.
    for (const uint32_t bits : {0, 1, 31, 32, 33, 63, 64, 70, 200}) {
        Number<64> right(0x8123456789ABCDEF), left(0x8123456789ABCDEF);
        right.vector >>= bits;
        left.vector <<= bits;
        EXPECT_EQ(right.vector.GetLow64(), bits < 64 ? 0x8123456789ABCDEF >> bits : 0) << bits;
        EXPECT_EQ(left.vector.GetLow64(), bits < 64 ? 0x8123456789ABCDEF << bits : 0) << bits;
    }
}

TEST(VarBitVector, ComparesAndSubtractsAnyLengths)
{
    // The low word of large is 5, so comparing low words alone would put it below six.
    Number<64> five(5), large((1ull << 32) + 5), result;
    Number<32> six(6), one(1), two(2), wrapped;
    EXPECT_TRUE(VarBitVector::LessThan(five.vector, six.vector));
    EXPECT_FALSE(VarBitVector::LessThan(large.vector, six.vector));
    EXPECT_TRUE(VarBitVector::LessThan(six.vector, large.vector));
    EXPECT_FALSE(VarBitVector::LessThan(six.vector, six.vector));
    VarBitVector::Subtract(one.vector, two.vector, &wrapped.vector);
    EXPECT_EQ(wrapped.vector.GetLow64(), 0xFFFFFFFF);
    // The borrow has to pass into the upper word, although six has just one word: 2^32 + 5 - 6 =
    // 2^32 - 1.
    VarBitVector::Subtract(large.vector, six.vector, &result.vector);
    EXPECT_EQ(result.vector.GetLow64(), 0xFFFFFFFF);
}

TEST(VarBitVector, TakesAnother)
{
    Number<64> longer(0xFFFFFFFFFFFFFFFF);
    Number<36> shorter(0x300000001);
    longer.vector.Assign(shorter.vector);
    EXPECT_EQ(longer.vector.GetLow64(), 0xFFFFFFF300000001);  // the upper bits stay the same
    Number<34> shortest;
    shortest.vector.Assign(longer.vector);
    EXPECT_EQ(shortest.vector.GetLow64(), 0x300000001);
}

}  // namespace
