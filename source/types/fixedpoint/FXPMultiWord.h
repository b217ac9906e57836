// An unsigned integer of any size. It holds a number read from text before it is converted to a fixed-point number.
#pragma once
#include "types/fixedpoint/FXP.h"
#include <vector>

// If memory is short, the functions throw, and the value may be partly changed.
class FXPMultiWord {
public:
    // The value is `value` * 2^shift; `shift` must not be negative.
    explicit FXPMultiWord(uint64_t value, int32_t shift = 0);

    // Counts and `digit` must not be negative.
    FXPMultiWord& Add(int32_t digit);
    FXPMultiWord& ShiftLeft(int32_t count);
    // If `arithmetic` is true, the highest bit is a sign.
    FXPMultiWord& ShiftRight(int32_t count, bool arithmetic);
    FXPMultiWord& MultiplyBy(uint32_t factor);
    uint32_t DivideBy(uint32_t divisor);  // returns the remainder
    // Removes the lowest `bits` bits and rounds to the nearest value, ties to even. Set `inexact` if lower bits that
    // were not 0 have already been lost.
    void RoundOff(int32_t bits, bool inexact = false);

    const std::vector<uint32_t>& Words() const { return m_words; }  // the lowest word first; never empty
    bool Bit(int32_t position) const;  // false for a bit that doesn't exist
    int32_t TrailingZeros() const;  // for 0, the number of all bits
    int32_t BitLength() const;      // number of bits up to the highest one that is set
    uint64_t LowBits() const;

    // Replaces the value by 2^bits - value. It must have at most `bits` bits, and `bits` must be at least 1.
    void Complement(int32_t bits);

private:
    std::vector<uint32_t> m_words;
};

// What the text says about the number's format: the word length, and how many of the bits are above the binary point.
struct FXPTextFormat {
    int32_t wordLength;
    int32_t integerWordLength;
    bool wantSigned;
    bool isNegative;              // the value is negative and the integer holds its magnitude; requires wantSigned
    int32_t maxFractionBits = 0;  // 0 for no limit
};
// Returns the nearest value with at most 64 bits and `maxFractionBits` fraction bits; ties are rounded to even. The
// result is unsigned unless it is negative. Changes `integer`.
FXP FXPFromMultiWord(FXPMultiWord& integer, const FXPTextFormat& format);
