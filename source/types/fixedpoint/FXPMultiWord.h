// An unsigned integer of any size, in which the text of a fixed-point number is collected before it is fitted
// into a word.
#pragma once
#include "types/fixedpoint/FXP.h"
#include <vector>

// Without memory its operations throw, and it may be half changed.
class FXPMultiWord {
public:
    explicit FXPMultiWord(uint64_t value, int32_t shift = 0);  // value * 2^shift, which is at least 0

    // Counts and the addend are at least 0.
    FXPMultiWord& Add(int32_t digit);
    FXPMultiWord& ShiftLeft(int32_t count);
    FXPMultiWord& ShiftRight(int32_t count, bool arithmetic);  // arithmetic: the highest bit is a sign
    FXPMultiWord& MultiplyBy(uint32_t factor);
    uint32_t DivideBy(uint32_t divisor);  // the remainder
    // To the nearest, ties to even, without so many of the lowest bits. Inexact: something was lost below them before.
    void RoundOff(int32_t bits, bool inexact = false);

    const std::vector<uint32_t>& Words() const { return m_words; }  // the lowest first; never empty
    bool Bit(int32_t position) const;  // false outside
    int32_t TrailingZeros() const;  // all bits for 0
    int32_t BitLength() const;      // up to the highest one
    uint64_t LowBits() const;

    void Complement(int32_t bits);  // 2^bits - this, for one of so many bits, at least 1

private:
    std::vector<uint32_t> m_words;
};

// What is known of a number when its text has been read: a field of so many bits, a part of them above the
// binary point.
struct FXPTextFormat {
    int32_t wordLength;
    int32_t integerWordLength;
    bool wantSigned;
    bool isNegative;              // the field holds the magnitude of a negative value; only with wantSigned
    int32_t maxFractionBits = 0;  // 0: no limit
};
// The nearest value that 64 bits and the limit of fraction bits allow; ties go to the even one. A value that is
// not negative comes back unsigned. Changes the integer.
FXP FXPFromMultiWord(FXPMultiWord& integer, const FXPTextFormat& format);
