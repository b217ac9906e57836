/*
 * Brings fixed-point words to a common exponent of the lowest bit and computes on them as
 * integers. FXPQuantize and SumOfNear first round down and then ask RoundsUp whether to add a
 * step; Shortest trims the result. ConvertFormat and FXPEncodingForRange build on FXPQuantize,
 * while Sum decides whether two numbers are near enough for addition in WideSum. Failed checks go
 * to one registered function shared by all numbers, and the computation goes on.
 */
#include "types/fixedpoint/FXP.h"
#include "core/Types.h"
#include <cmath>

static FXPAssertFunction g_fxpAssertFunc;

void FXP::registerAssertFunction(OrNull<FXPAssertFunction> function) { g_fxpAssertFunc = function; }

// Reports a failed check. The number identifies the check in logs that people compare over the years, so it must never change.
static void Check(bool holds, uint32_t number, const char* expression, const char* message)
{
    if (!holds && g_fxpAssertFunc)
        g_fxpAssertFunc("FXP", number, expression, message);
}

// Formats

FXP::FXP(int32_t wordLength, int32_t integerWordLength, bool isSigned) : FXP(0, wordLength, integerWordLength, isSigned)
{
    Check(m_wl >= 1, 609, "m_wl >= 1", "Wordlenth out of range");
}

FXP::FXP(int64_t value) : FXP(value, 64, 64, true) {}

// Signed words of 8 bits give ~0x7F, which is -128 already extended to 64 bits. With a single bit,
// the signed range is -1 to 0.
uint64_t FXP::MinValueBits() const { return m_signed ? ~LowBits64(UsedBits() - 1) : 0; }
uint64_t FXP::MaxValueBits() const { return LowBits64(UsedBits() - m_signed); }
FXP FXP::MinValue() const { return FXP(MinValueBits(), m_wl, m_iwl, m_signed); }
FXP FXP::MaxValue() const { return FXP(MaxValueBits(), m_wl, m_iwl, m_signed); }
double FXP::Scale() const { return std::ldexp(1.0, -LsbExponent()); }

void FXP::CheckRange() const
{
    if (!g_fxpAssertFunc)
        return;
    Check(0 < m_wl && m_wl <= kMaxWordLength, 1168, "!(m_wl <= 0 || kMaxWordLength < m_wl)", "Wordlength out of range");
    const int64_t word = m_bits;
    if (m_signed)
        Check(int64_t(MinValueBits()) <= word && word <= int64_t(MaxValueBits()), 1171,
              "!(m_bits.s < sBits(minValueBits()) || sBits(maxValueBits()) < m_bits.s)", "Value out of range");
    else
        Check(m_bits <= MaxValueBits(), 1173, "maxValueBits() >= m_bits.u", "Value out of range");
}

// Drops trailing zeros by raising the exponent, then counts the bits that are left. With exponent
// 0, 12 becomes the word 3 with exponent 2 in 2 unsigned bits, and -12 becomes -3 in 3 bits
// including the sign. The result is signed only if it is negative.
FXP FXP::Shortest(uint64_t bits, int32_t lsbExponent, bool isSigned)
{
    // Zero has 64 trailing zeros, and a shift by 64 is undefined.
    if (bits == 0)
        return FXPZero;
    const int32_t zeros = std::countr_zero(bits);
    const bool isNegative = isSigned && int64_t(bits) < 0;
    bits = isNegative ? ShiftRightArithmetic64(bits, zeros) : bits >> zeros;
    const int32_t wordLength = isNegative ? 65 - std::countl_one(bits) : 64 - std::countl_zero(bits);
    return FXP(bits, wordLength, lsbExponent + zeros + wordLength, isNegative);
}

FXP FXP::Normalize() const { return Shortest(m_bits, LsbExponent(), m_signed); }

// To and from floating point

FXP FXP::InitFromFloat64(double value)
{
    if (std::isnan(value))
        return FXPZero;
    if (std::isinf(value))
        return value > 0 ? FXP(~uint64_t(0), 64, kFXPMetaMaxIWL, false) : FXP(uint64_t(1) << 63, 64, kFXPMetaMaxIWL, true);
    if (value == 0)
        return FXP(0, 1, 1, true);
    int32_t exponent;
    // The mantissa has at most 53 bits, so the multiplication by 2^53 gives an integer without
    // loss. 0.75 becomes 3 * 2^51 with exponent -53, which Shortest reduces to 3 with exponent -2.
    const double mantissa = std::frexp(value, &exponent);
    return Shortest(int64_t(std::ldexp(mantissa, 53)), exponent - 53, true);
}

double FXP::ToFloat64() const { return std::ldexp(m_signed ? double(int64_t(m_bits)) : double(m_bits), LsbExponent()); }

// Single values

FXP FXP::Negate() const
{
    // A negative number gives an unsigned result of the same length, because its lowest value fits
    // only without a sign: -128 in 8 bits becomes 128. Zero and positive numbers stay signed.
    if (m_signed)
        return InitFromBits(-m_bits, m_wl, m_iwl, !IsNegative());
    if (m_bits == 0)
        return FXPZero;
    if (m_wl < 64)
        return InitSignedFromBits(-m_bits, m_wl + 1, m_iwl + 1);
    if (m_bits >> 63 == 0)
        return InitSignedFromBits(-m_bits, 64, m_iwl);
    // The negative would need 65 bits, so the last one is dropped and a tie goes to the even
    // neighbour. With all 64 bits set, the rounded half is 2^63, whose negative just fits.
    const uint64_t half = m_bits >> 1;
    return InitSignedFromBits(-(half + (m_bits & half & 1)), 64, m_iwl + 1);
}

FXP FXP::FractionalPart() const
{
    const FXP value = Normalize();
    const int32_t fractionBits = -value.LsbExponent();
    if (value.m_iwl <= 0)
        return value;
    if (fractionBits <= 0)
        return FXPZero;
    // The mask needs the absolute value. -2.75 is the word -11 with two fraction bits: 11 & 3 is
    // 3, or 0.75, but -11 & 3 would be 1.
    const FXP fraction(value.Abs().m_bits & LowBits64(fractionBits), fractionBits, 0, false);
    return IsNegative() ? fraction.Negate() : fraction;
}

// Comparison

template <class Word> static int32_t CompareBits(Word a, int32_t lsbA, Word b, int32_t lsbB)
{
    if (lsbA < lsbB)
        return -CompareBits(b, lsbB, a, lsbA);
    // `a` has the larger steps. So b, rounded down to them, is compared first; if that is equal, the bits rounded away decide.
    const int32_t dropped = lsbA - lsbB;
    const Word down = dropped < 64 ? b >> dropped : b < 0 ? -1 : 0;
    if (a != down)
        return a < down ? -1 : 1;
    // Compare 1 with 1.5, the word 3 with exponent -1: `down` is 1 and equals a, and the dropped
    // bit shows that b is larger. This also holds below zero, since the shift rounds down.
    return b & LowBits64(dropped) ? -1 : 0;
}

int32_t FXPCompareBitsUnsigned(uint64_t a, int32_t lsbExponentA, uint64_t b, int32_t lsbExponentB)
{
    return CompareBits(a, lsbExponentA, b, lsbExponentB);
}

int32_t FXPCompareBitsSigned(int64_t a, int32_t lsbExponentA, int64_t b, int32_t lsbExponentB)
{
    return CompareBits(a, lsbExponentA, b, lsbExponentB);
}

int32_t FXP::Compare(const FXP& a, const FXP& b)
{
    // After this test, either both words are negative and compared as signed, or neither is, and
    // then signed and unsigned words read alike.
    if (a.IsNegative() != b.IsNegative())
        return a.IsNegative() ? -1 : 1;
    return a.IsNegative() ? FXPCompareBitsSigned(a.m_bits, a.LsbExponent(), b.m_bits, b.LsbExponent())
                          : FXPCompareBitsUnsigned(a.m_bits, a.LsbExponent(), b.m_bits, b.LsbExponent());
}

// Conversion

// Returns true if the value, which was rounded down to the new last bit, must be increased by one step. `half` is the highest
// dropped bit; `rest` is true if any lower one is set.
static bool RoundsUp(QuantizationMode mode, bool isNegative, bool isOdd, bool half, bool rest)
{
    // -2.5 arrives as -3 with only `half` set, and rounding to even adds a step because -3 is odd.
    // -3.5 arrives as -4, which is even and stays.
    switch (mode) {
    case kTruncate:
    case kRoundTowardNegInf:
        return false;
    case kRoundTowardPosInf:
        return half || rest;
    case kRoundTowardZero:
        return isNegative && (half || rest);
    case kRoundHalfUp:
        return half;
    case kShouldntQuantize:
    case kRoundHalfEven:
        return half && (rest || isOdd);
    }
    Check(false, 1016, "false", "Unexpected Quantization Mode");
    return half && (rest || isOdd);
}

FXP FXPQuantize(const FXP& source, int32_t lsbExponent, QuantizationMode mode)
{
    const int32_t dropped = lsbExponent - source.LsbExponent();
    if (dropped <= 0)
        return source.Normalize();
    const uint64_t bits = source.m_bits;
    if (mode == kShouldntQuantize)
        Check(bits == 0, 950, "that.m_bits.u == 0", "Quantization possible though caller didn't think so.");
    const bool isNegative = source.IsNegative();
    const auto down = [=](int32_t count) {
        return isNegative ? uint64_t(ShiftRightArithmetic64(bits, count)) : ShiftRightLogical64(bits, count);
    };
    // At least one bit is dropped, so adding a step can't overflow, and -1 plus a step is simply
    // 0. Counts above 63 work too: -5 with 100 dropped bits has the floor -1.
    const uint64_t floor = down(dropped);
    const bool up = RoundsUp(mode, isNegative, floor & 1, down(dropped - 1) & 1, bits & LowBits64(dropped - 1));
    return FXP::Shortest(floor + up, lsbExponent, isNegative);
}

// Sums

namespace {

// 192 bits in two's complement, with the highest word first.
struct WideSum {
    uint64_t words[3] = {};

    // Adds value * 2^shift or its negative. The sign words in front and the zeros behind let each
    // word be cut from two neighbours. The shift must stay below 128 to keep the sign, which the
    // span limit in Sum ensures.
    void Add(const FXP& value, bool negate, int32_t shift)
    {
        const uint64_t sign = value.IsNegative() ? ~uint64_t(0) : 0;
        const uint64_t extended[] = {sign, sign, value.Bits(), 0, 0};
        // Negation inverts all bits and adds 1; the 1 enters as the first carry.
        uint64_t carry = negate;
        for (int32_t word = 2; word >= 0; word--) {
            const int32_t from = word + shift / 64, bits = shift % 64;
            uint64_t part = extended[from] << bits | (bits ? extended[from + 1] >> (64 - bits) : 0);
            part = negate ? ~part : part;
            const uint64_t sum = words[word] + part;
            const uint64_t total = sum + carry;
            // Only one of the two additions can overflow: a wrapped `sum` is at most 2^64 - 2, so
            // the carry still fits.
            carry = (sum < part) | (total < sum);
            words[word] = total;
        }
    }
    bool IsNegative() const { return int64_t(words[0]) < 0; }
    bool IsZero() const { return !(words[0] | words[1] | words[2]); }
    void ShiftLeft(int32_t count)
    {
        for (; count >= 64; count -= 64)
            words[0] = words[1], words[1] = words[2], words[2] = 0;
        if (!count)
            return;
        words[0] = words[0] << count | words[1] >> (64 - count);
        words[1] = words[1] << count | words[2] >> (64 - count);
        words[2] <<= count;
    }
    // Counts the leading bits that only repeat the sign, without the sign bit itself. For positive sums it counts all leading zeros.
    int32_t UnusedBits() const
    {
        const uint64_t flip = IsNegative() ? ~uint64_t(0) : 0;
        int32_t unused = 0;
        for (const uint64_t word : words) {
            unused += std::countl_zero(word ^ flip);
            if (word ^ flip)
                break;
        }
        // A negative sum must keep one sign bit: -3 starts with 190 ones, of which 189 are unused.
        return unused - IsNegative();
    }
};

}  // namespace

FXP FXP::SumOfNear(const FXP& a, bool negateA, const FXP& b, bool negateB, SumRounding mode)
{
    const int32_t lsbExponent = std::min(a.LsbExponent(), b.LsbExponent());
    WideSum sum;
    sum.Add(a, negateA, a.LsbExponent() - lsbExponent);
    sum.Add(b, negateB, b.LsbExponent() - lsbExponent);
    if (sum.IsZero())
        return FXPZero;
    const bool isNegative = sum.IsNegative();
    const int32_t unused = sum.UnusedBits();
    sum.ShiftLeft(unused);
    // The exponent of the last bit in the highest word. For 1 + 1, the sum 2 has 190 unused bits,
    // so the word is 2^63 and the exponent -62.
    const int32_t exponent = lsbExponent + 128 - unused;
    const uint64_t word = sum.words[0], rest = sum.words[1] << 1 | sum.words[2];
    const uint64_t rounded = word + RoundsUp(mode, isNegative, word & 1, sum.words[1] >> 63, rest);
    // A positive word of 64 ones rounds up to 0, although the value is 2^64 steps. A negative word
    // can't reach 0, because its second-highest bit is 0 after the shift.
    return rounded || isNegative ? Shortest(rounded, exponent, isNegative) : PowerOfTwo(exponent + 64);
}

// If the values are so far apart that no word can hold both, the smaller one only decides the direction of rounding.
FXP FXP::Sum(const FXP& a, const FXP& b, bool subtract, SumRounding mode)
{
    constexpr int32_t kWidestSpan = 128;
    const bool isKnown = mode == kRoundHalfEven || mode == kRoundTowardNegInf || mode == kRoundTowardPosInf;
    const bool bIsHigher = b.LsbExponent() > a.m_iwl - 1, aIsHigher = a.LsbExponent() > b.m_iwl - 1;
    const FXP &high = bIsHigher ? b : a, &low = bIsHigher ? a : b;
    // The span runs from the top of the higher word to the last bit of the lower one. Up to 128
    // bits, WideSum still has room for the carry.
    const bool isFar = (aIsHigher || bIsHigher) && int64_t(high.m_iwl) - low.LsbExponent() > kWidestSpan;
    Check(isKnown, isFar ? 1831 : 1652, "false", isFar ? "Unexpected quantization mode" : "Unexpected quantization mode: ");
    if (!isKnown)
        mode = kRoundHalfEven;
    if (!isFar)
        return SumOfNear(a, false, b, subtract, mode);

    const bool negateHigh = subtract && bIsHigher, negateLow = subtract && !bIsHigher;
    // A zero with a large exponent also counts as the higher number. The sum is then the other one
    // alone.
    if (!high.m_bits)
        return negateLow ? low.Negate() : low;
    // The lower number reduces the sum if it is either negative or negated, but not both.
    const bool lowersSum = low.m_bits && low.IsNegative() != negateLow;
    const bool raisesSum = low.m_bits && !lowersSum;
    if ((mode == kRoundTowardNegInf && lowersSum) || (mode == kRoundTowardPosInf && raisesSum))
        return SumOfNear(high, negateHigh, high.Delta(), lowersSum, mode);
    return negateHigh ? high.Negate() : high;
}

FXP FXP::ConvertFormat(const FXP& source, int32_t wordLength, int32_t integerWordLength, bool isSigned, OverflowMode overflowMode,
                       QuantizationMode quantizationMode, OrNull<const FXP*> rangeMin, OrNull<const FXP*> rangeMax, OrNull<bool*> overflowed)
{
    FXP result(wordLength, integerWordLength, isSigned);
    const FXP value = FXPQuantize(source, result.LsbExponent(), quantizationMode);
    // FXPQuantize never returns a nonzero value with a lower last bit than asked for, so the count
    // can't be negative. Zero is left out because FXPZero has exponent 0, which may be below that
    // of the result.
    if (value.m_bits)
        result.m_bits = ShiftLeft64(value.m_bits, value.LsbExponent() - result.LsbExponent());
    bool outside = false;
    if (overflowMode == kWrap) {
        // 200 wrapped to 8 signed bits becomes -56; the comparison then shows that the value has
        // changed.
        result.m_bits = result.Extend(result.m_bits);
        outside = result != value;
    } else if (overflowMode == kSaturate || overflowMode == kShouldntOverflow) {
        // The limits are applied after rounding: 255.5 rounded half up is 256, which is outside 8
        // unsigned bits.
        const FXP min = rangeMin ? *rangeMin : result.MinValue();
        const FXP max = rangeMax ? *rangeMax : result.MaxValue();
        const bool below = value < min;
        outside = below || value > max;
        Check(!outside || overflowMode == kSaturate, 1090, "oMode != kShouldntOverflow",
              "Overflow possible though caller didn't think so.");
        if (outside)  // a limit between two values of the format is rounded into the range
            result = ConvertFormat(below ? min : max, wordLength, integerWordLength, isSigned, kShouldntOverflow,
                                   below ? kRoundTowardPosInf : kRoundTowardNegInf);
    } else {
        Check(false, 1103, "false", "Unexpected Overflow Mode");
    }
    if (overflowed)
        *overflowed = outside;
    result.CheckRange();
    return result;
}

// Formats for a purpose

FXPEncoding FXPEncodingForRange(const FXP& min, const FXP& max, const FXP& positiveDelta)
{
    FXPEncoding found{min.IsNegative(), 0, 0, min.Normalize(), max.Normalize(), positiveDelta.Normalize()};
    if (found.max > FXPZero)
        found.max = std::max(found.max, found.delta);
    else if (found.isSigned)
        found.min = std::min(found.min, found.delta.Negate());

    // The exponent of the highest bit in delta: 0.3 gives -2, so the steps are 0.25.
    const int32_t lsbExponent = found.delta.IntegerWordLength() - 1;
    const FXP lowest = FXPQuantize(found.min, lsbExponent, kRoundTowardNegInf);
    const FXP highest = FXPQuantize(found.max, lsbExponent, kRoundTowardPosInf);
    found.wordLength = 1;
    // `highest` is unsigned, so a signed format needs one bit more; `lowest` already includes the
    // sign. From -1 to 2 in steps of 0.25, they need 2 + 2 + 1 = 5 and 1 + 2 = 3 bits, so the word
    // gets 5.
    if (highest > FXPZero)
        found.wordLength = highest.IntegerWordLength() - lsbExponent + found.isSigned;
    if (found.isSigned)
        found.wordLength = std::max(found.wordLength, lowest.IntegerWordLength() - lsbExponent);
    found.integerWordLength = found.wordLength + lsbExponent;
    return found;
}

int32_t FXPDecimalDigitsForAutoPrecision(int32_t wordLength, int32_t integerWordLength)
{
    const int32_t integerBits = std::clamp(integerWordLength, 0, wordLength);
    const int32_t integerDigits = int32_t(std::ceil(integerBits * std::log10(2.0)));
    const int32_t fractionBits = wordLength - integerWordLength;
    if (fractionBits < 1)
        return integerDigits;
    if (fractionBits <= wordLength)
        return integerDigits + fractionBits;
    // The point lies left of the word, and zeros directly behind it aren't counted. A single bit
    // worth 2^-4 is 0.0625, and log10(625) rounds up to 3 digits.
    const double digits = std::ceil(std::log10((std::exp2(wordLength) - 1) * std::pow(5.0, fractionBits)));
    // For very long fractions the power becomes infinite, which has no integer value.
    return std::isfinite(digits) ? integerDigits + int32_t(digits) : INT32_MAX;
}
