// Binary fixed-point numbers: a word of up to 64 bits with the value word * 2^(integer word length - word length).
#pragma once
#include "core/Types.h"
#include <algorithm>
#include <bit>
#include <compare>
#include <cstdint>
#include <type_traits>

enum QuantizationMode : int32_t;
using SumRounding = QuantizationMode;  // kRoundHalfEven, kRoundTowardNegInf or kRoundTowardPosInf

constexpr int32_t kMaxWordLength = 64;
// The integer word lengths of infinities. They are beyond every number used in computations.
constexpr int32_t kFXPMetaMaxIWL = 32767;
constexpr int32_t kFXPMetaMinIWL = -32768;

// How to round if the new format has fewer bits below the binary point. Compiled code contains the numbers of
// QuantizationMode and OverflowMode, so they never change.
enum QuantizationMode : int32_t {
    kShouldntQuantize = 0,   // for values that need no rounding; if one does, it is reported and rounded as with kRoundHalfEven
    kTruncate = 1,           // same as kRoundTowardNegInf
    kRoundHalfUp = 2,        // -2.5 becomes -2
    kRoundHalfEven = 3,
    kRoundTowardZero = 4,
    kRoundTowardNegInf = 5,
    kRoundTowardPosInf = 6,
};

// How to handle values outside the new format.
enum OverflowMode : int32_t {
    kShouldntOverflow = 0,  // for values that fit; if one doesn't, it is reported and handled as with kSaturate
    kWrap = 1,              // keeps the low bits
    kSaturate = 2,
};

// Called to report an inconsistency; the computation then continues. If no function is registered, nothing is
// reported.
using FXPAssertFunction = void (*)(const char* file, uint32_t line, const char* expression, const char* message);

// The word length is 1 to 64 bits. The integer word length is the number of bits above the binary point. It can be
// negative or larger than the word length, because the point may lie outside the word.
class FXP {
public:
    // The value 0 in this format.
    FXP(int32_t wordLength, int32_t integerWordLength, bool isSigned);
    explicit FXP(int64_t value);
    // `bits` must be sign- or zero-extended to 64 bits.
    static constexpr FXP InitFromBits(uint64_t bits, int32_t wordLength, int32_t integerWordLength, bool isSigned)
    {
        const FXP value(bits, wordLength, integerWordLength, isSigned);
        if (!std::is_constant_evaluated())
            value.CheckRange();
        return value;
    }
    static FXP InitSignedFromBits(uint64_t bits, int32_t wordLength, int32_t integerWordLength)
    {
        return InitFromBits(bits, wordLength, integerWordLength, true);
    }
    // Converts exactly, with the shortest possible word. NaN becomes 0.
    static FXP InitFromFloat64(double value);
    static FXP PowerOfTwo(int32_t exponent) { return FXP(1, 1, exponent + 1, false); }
    // Converts a number to another format and rounds it once. With kSaturate, the result is limited to the range from
    // `rangeMin` to `rangeMax`, or to the range of the format if they are null.
    static FXP ConvertFormat(const FXP& source, int32_t wordLength, int32_t integerWordLength, bool isSigned, OverflowMode overflowMode,
                             QuantizationMode quantizationMode, OrNull<const FXP*> rangeMin = nullptr, OrNull<const FXP*> rangeMax = nullptr,
                             OrNull<bool*> overflowed = nullptr);

    int32_t WordLength() const { return m_wl; }                // in bits
    // The number of bits above the binary point. It can be negative or larger than the word length.
    int32_t IntegerWordLength() const { return m_iwl; }
    int32_t LsbExponent() const { return m_iwl - m_wl; }
    bool IsSigned() const { return m_signed; }
    uint64_t Bits() const { return m_bits; }                   // sign- or zero-extended to 64 bits
    bool IsNegative() const { return m_signed && int64_t(m_bits) < 0; }
    double ToFloat64() const;

    // Properties of the format.
    FXP MinValue() const;
    FXP MaxValue() const;
    FXP Delta() const { return PowerOfTwo(LsbExponent()); }    // the value of the lowest bit
    double Scale() const;                                      // 1 / Delta()

    // Extends a word of this format from its low bits to 64 bits.
    uint64_t Extend(uint64_t word) const
    {
        const int32_t unused = kMaxWordLength - UsedBits();
        return m_signed ? uint64_t(int64_t(word << unused) >> unused) : word << unused >> unused;
    }

    // The format of the result is large enough for it. Only if all 64 bits of an unsigned number are used may the
    // last bit be rounded.
    FXP Negate() const;
    FXP Abs() const { return IsNegative() ? Negate() : *this; }
    FXP Normalize() const;  // with the shortest word that holds the value exactly
    FXP FractionalPart() const;  // has the sign of the value

    // The result is exact, with the shortest possible word, if it fits in 64 bits. Otherwise it is rounded once.
    // Supports only kRoundHalfEven, kRoundTowardNegInf and kRoundTowardPosInf; other modes are reported and treated
    // as kRoundHalfEven.
    static FXP Add(const FXP& a, const FXP& b, SumRounding quantizationMode) { return Sum(a, b, false, quantizationMode); }
    static FXP Subtract(const FXP& a, const FXP& b, SumRounding quantizationMode) { return Sum(a, b, true, quantizationMode); }

    // Compares the values, even if the formats differ. Returns -1, 0 or 1.
    static int32_t Compare(const FXP& a, const FXP& b);
    friend bool operator==(const FXP& a, const FXP& b) { return Compare(a, b) == 0; }
    friend std::weak_ordering operator<=>(const FXP& a, const FXP& b) { return Compare(a, b) <=> 0; }

    static void registerAssertFunction(OrNull<FXPAssertFunction> function);

private:
    friend FXP FXPQuantize(const FXP& source, int32_t lsbExponent, QuantizationMode mode);
    constexpr FXP(uint64_t bits, int32_t wordLength, int32_t integerWordLength, bool isSigned)
        : m_wl(wordLength), m_iwl(integerWordLength), m_signed(isSigned), m_bits(bits)
    {
    }
    static FXP Shortest(uint64_t bits, int32_t lsbExponent, bool isSigned);
    static FXP Sum(const FXP& a, const FXP& b, bool subtract, SumRounding mode);
    static FXP SumOfNear(const FXP& a, bool negateA, const FXP& b, bool negateB, SumRounding mode);
    // Damaged files can contain impossible word lengths. They must do no harm.
    int32_t UsedBits() const { return std::clamp(m_wl, 1, kMaxWordLength); }
    uint64_t MinValueBits() const;
    uint64_t MaxValueBits() const;
    void CheckRange() const;

    int32_t m_wl;
    int32_t m_iwl;
    bool m_signed;
    uint64_t m_bits;
};

inline constexpr FXP FXPZero = FXP::InitFromBits(0, 1, 1, false);
inline constexpr FXP FXPOne = FXP::InitFromBits(1, 1, 1, false);

// Shifts and masks that accept any count from 0, even above 63.
constexpr uint64_t ShiftLeft64(uint64_t word, int32_t count) { return count > 63 ? 0 : word << count; }
constexpr uint64_t ShiftRightLogical64(uint64_t word, int32_t count) { return count > 63 ? 0 : word >> count; }
constexpr int64_t ShiftRightArithmetic64(int64_t word, int32_t count) { return word >> std::min(count, 63); }
constexpr uint64_t LowBits64(int32_t count) { return ~ShiftLeft64(~uint64_t(0), count); }

// Rounds to a multiple of 2^lsbExponent. The result has the shortest possible word.
FXP FXPQuantize(const FXP& source, int32_t lsbExponent, QuantizationMode mode);

// Compare the values of two words whose lowest bits have these exponents. Return -1, 0 or 1.
int32_t FXPCompareBitsUnsigned(uint64_t a, int32_t lsbExponentA, uint64_t b, int32_t lsbExponentB);
int32_t FXPCompareBitsSigned(int64_t a, int32_t lsbExponentA, int64_t b, int32_t lsbExponentB);

struct FXPEncoding {
    bool isSigned;
    int32_t wordLength;
    int32_t integerWordLength;
    FXP min, max, delta;  // as requested, but the range extends to at least one delta from 0
};
// Returns the smallest format for a range of values in steps of `positiveDelta`, which is rounded down to a power of
// two.
FXPEncoding FXPEncodingForRange(const FXP& min, const FXP& max, const FXP& positiveDelta);

// Returns the number of decimal digits that show every value of a format exactly.
int32_t FXPDecimalDigitsForAutoPrecision(int32_t wordLength, int32_t integerWordLength);
