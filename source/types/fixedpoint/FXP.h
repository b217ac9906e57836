// Binary fixed-point numbers: a word of up to 64 bits that is read as word * 2^(integer word length - word length).
#pragma once
#include "core/Types.h"
#include <algorithm>
#include <bit>
#include <compare>
#include <cstdint>
#include <type_traits>

// The bits above the binary point, which may lie outside the word: any number, also below 0.
using FXPIntegerBits = int32_t;

using FXPWordBits = int32_t;  // 1 to 64

enum QuantizationMode : int32_t;
using SumRounding = QuantizationMode;  // kRoundHalfEven, kRoundTowardNegInf or kRoundTowardPosInf

constexpr int32_t kMaxWordLength = 64;
// The format of infinities, which lie beyond every number that anybody computes with.
constexpr int32_t kFXPMetaMaxIWL = 32767;
constexpr int32_t kFXPMetaMinIWL = -32768;

// What becomes of bits below the new format. Compiled code holds these numbers, and the next ones.
enum QuantizationMode : int32_t {
    kShouldntQuantize = 0,   // there ought to be none: reported, then as kRoundHalfEven
    kTruncate = 1,           // as kRoundTowardNegInf
    kRoundHalfUp = 2,        // -2.5 becomes -2
    kRoundHalfEven = 3,
    kRoundTowardZero = 4,
    kRoundTowardNegInf = 5,
    kRoundTowardPosInf = 6,
};

// What becomes of values outside the new format.
enum OverflowMode : int32_t {
    kShouldntOverflow = 0,  // there ought to be none: reported, then as kSaturate
    kWrap = 1,              // the low bits stay
    kSaturate = 2,
};

// Inconsistencies are reported, never fatal. Without a function nothing is reported.
using FXPAssertFunction = void (*)(const char* file, uint32_t line, const char* expression, const char* message);

class FXP {
public:
    // The value 0 in that format.
    FXP(FXPWordBits wordLength, FXPIntegerBits integerWordLength, bool isSigned);
    explicit FXP(int64_t value);
    // The word comes extended to 64 bits.
    static constexpr FXP InitFromBits(uint64_t bits, FXPWordBits wordLength, FXPIntegerBits integerWordLength, bool isSigned)
    {
        const FXP value(bits, wordLength, integerWordLength, isSigned);
        if (!std::is_constant_evaluated())
            value.CheckRange();
        return value;
    }
    static FXP InitSignedFromBits(uint64_t bits, FXPWordBits wordLength, FXPIntegerBits integerWordLength)
    {
        return InitFromBits(bits, wordLength, integerWordLength, true);
    }
    // Exact, in the shortest word. What is not a number gives 0.
    static FXP InitFromFloat64(double value);
    static FXP PowerOfTwo(int32_t exponent) { return FXP(1, 1, exponent + 1, false); }
    // Source in another format, rounded once. Saturating keeps to a range within the format, when there is one.
    static FXP ConvertFormat(const FXP& source, FXPWordBits wordLength, FXPIntegerBits integerWordLength, bool isSigned, OverflowMode overflowMode,
                             QuantizationMode quantizationMode, OrNull<const FXP*> rangeMin = nullptr, OrNull<const FXP*> rangeMax = nullptr,
                             OrNull<bool*> overflowed = nullptr);

    int32_t WordLength() const { return m_wl; }                // in bits
    int32_t IntegerWordLength() const { return m_iwl; }        // the bits above the binary point; may lie outside the word
    int32_t LsbExponent() const { return m_iwl - m_wl; }
    bool IsSigned() const { return m_signed; }
    uint64_t Bits() const { return m_bits; }                   // extended to 64 bits
    bool IsNegative() const { return m_signed && int64_t(m_bits) < 0; }
    double ToFloat64() const;

    // Of the format.
    FXP MinValue() const;
    FXP MaxValue() const;
    FXP Delta() const { return PowerOfTwo(LsbExponent()); }    // the weight of the last bit
    double Scale() const;                                      // its reciprocal

    // A word as the format has it, from its low bits.
    uint64_t Extend(uint64_t word) const
    {
        const int32_t unused = kMaxWordLength - UsedBits();
        return m_signed ? uint64_t(int64_t(word << unused) >> unused) : word << unused >> unused;
    }

    FXP Negate() const;  // in a format that holds it; of 64 unsigned bits the last one may be rounded away
    FXP Abs() const { return IsNegative() ? Negate() : *this; }
    FXP Normalize() const;  // in the shortest word that holds it exactly
    FXP FractionalPart() const;  // with the value's sign

    // Exact, in the shortest word, where 64 bits hold the result; else rounded once. Only rounding to the nearest even value,
    // up and down are known; others are reported, and round to the nearest even value.
    static FXP Add(const FXP& a, const FXP& b, SumRounding quantizationMode) { return Sum(a, b, false, quantizationMode); }
    static FXP Subtract(const FXP& a, const FXP& b, SumRounding quantizationMode) { return Sum(a, b, true, quantizationMode); }

    // By value, whatever the formats: -1, 0 or 1.
    static int32_t Compare(const FXP& a, const FXP& b);
    friend bool operator==(const FXP& a, const FXP& b) { return Compare(a, b) == 0; }
    friend std::weak_ordering operator<=>(const FXP& a, const FXP& b) { return Compare(a, b) <=> 0; }

    static void registerAssertFunction(OrNull<FXPAssertFunction> function);

private:
    friend FXP FXPQuantize(const FXP& source, int32_t lsbExponent, QuantizationMode mode);
    constexpr FXP(uint64_t bits, FXPWordBits wordLength, FXPIntegerBits integerWordLength, bool isSigned)
        : m_wl(wordLength), m_iwl(integerWordLength), m_signed(isSigned), m_bits(bits)
    {
    }
    static FXP Shortest(uint64_t bits, int32_t lsbExponent, bool isSigned);
    static FXP Sum(const FXP& a, const FXP& b, bool subtract, SumRounding mode);
    static FXP SumOfNear(const FXP& a, bool negateA, const FXP& b, bool negateB, SumRounding mode);
    // Lengths that no word can have come from damaged files, and have to do no harm.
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

// For any count from 0 up.
constexpr uint64_t ShiftLeft64(uint64_t word, int32_t count) { return count > 63 ? 0 : word << count; }
constexpr uint64_t ShiftRightLogical64(uint64_t word, int32_t count) { return count > 63 ? 0 : word >> count; }
constexpr int64_t ShiftRightArithmetic64(int64_t word, int32_t count) { return word >> std::min(count, 63); }
constexpr uint64_t LowBits64(int32_t count) { return ~ShiftLeft64(~uint64_t(0), count); }

// Source rounded to a multiple of 2^lsbExponent, in the shortest word.
FXP FXPQuantize(const FXP& source, int32_t lsbExponent, QuantizationMode mode);

// -1, 0 or 1 by the value of two words whose last bits have these exponents.
int32_t FXPCompareBitsUnsigned(uint64_t a, int32_t lsbExponentA, uint64_t b, int32_t lsbExponentB);
int32_t FXPCompareBitsSigned(int64_t a, int32_t lsbExponentA, int64_t b, int32_t lsbExponentB);

struct FXPEncoding {
    bool isSigned;
    int32_t wordLength;
    int32_t integerWordLength;
    FXP min, max, delta;  // as asked for, but the range reaches at least one delta away from 0
};
// The smallest format that holds a range in steps of delta, rounded down to a power of two.
FXPEncoding FXPEncodingForRange(const FXP& min, const FXP& max, const FXP& positiveDelta);

// How many decimal digits show every value of a format exactly.
int32_t FXPDecimalDigitsForAutoPrecision(FXPWordBits wordLength, FXPIntegerBits integerWordLength);
