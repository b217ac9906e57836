#include "gencode/FixedPointRoutines.h"
#include "core/DebugStream.h"
#include "core/FloatingPointSupport.h"
#include "types/fixedpoint/FXP.h"
#include "types/fixedpoint/VarBitVector.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace {

struct Operand {
    uint64_t magnitude;
    int32_t exponent;
    bool isNegative;
};

Operand OperandOf(uint64_t word, int32_t bits, int32_t exponent, bool isSigned)
{
    const bool isNegative = isSigned && (word >> (bits - 1) & 1);
    return {isNegative ? -word & LowBits64(bits) : word & LowBits64(bits), exponent, isNegative};
}

// The bits above the 64 that are kept, combined by OR as the quotient's digits hold them. The lowest digit
// may be incomplete: its boundary depends on where the division started.
class OverflowDigits {
public:
    OverflowDigits(int32_t digitBits, int32_t places) : m_digitBits(digitBits), m_firstBits(digitBits - (-places % digitBits + digitBits) % digitBits) {}

    void Add(uint64_t bits, int32_t place)  // `place` is that of bit 0
    {
        if (place + std::bit_width(bits) <= 64)
            return;
        for (; bits; bits >>= 1, place++)
            if (bits & 1 && place >= 64)
                m_word |= 1u << BitOfDigit(place - 64);
    }
    uint32_t Word() const { return m_word; }

private:
    int32_t BitOfDigit(int32_t place) const { return place < m_firstBits ? place : (place - m_firstBits) % m_digitBits; }

    int32_t m_digitBits;
    int32_t m_firstBits;
    uint32_t m_word = 0;
};

struct Quotient {
    uint64_t bits = 0;
    OverflowDigits overflow;
    FXPDropped dropped = kFXPExact;
};

FXPDropped Dropped(bool half, bool more) { return half ? (more ? kFXPAboveHalf : kFXPHalf) : more ? kFXPBelowHalf : kFXPExact; }

// Compares twice the remainder with the divisor, without overflow.
uint32_t DroppedOf(uint64_t remainder, uint64_t divisor)
{
    const uint64_t toNext = divisor - remainder;
    return Dropped(remainder >= toNext, remainder && remainder != toNext);
}

// Continues the division for `bits` more bits of the quotient.
void DivideOn(Quotient& quotient, uint64_t remainder, uint64_t divisor, int32_t bits)
{
    quotient.overflow.Add(quotient.bits, bits);
    for (; bits > 0; bits--) {
        const bool fits = remainder >= divisor - remainder;
        quotient.bits = quotient.bits << 1 | fits;
        quotient.overflow.Add(fits, bits - 1);
        remainder = fits ? remainder - (divisor - remainder) : remainder << 1;
    }
    quotient.dropped = FXPDropped(DroppedOf(remainder, divisor));
}

void DropBits(Quotient& quotient, uint64_t remainder, int32_t bits)
{
    const bool half = ShiftRightLogical64(quotient.bits, bits - 1) & 1;
    quotient.dropped = Dropped(half, remainder || (quotient.bits & LowBits64(bits - 1)));
    quotient.bits = ShiftRightLogical64(quotient.bits, bits);
}

Quotient Divide(const Operand& dividend, const Operand& divisor, int32_t resultExp, int32_t digitBits)
{
    const int32_t missing = dividend.exponent - divisor.exponent - resultExp;
    Quotient quotient{dividend.magnitude / divisor.magnitude, OverflowDigits(digitBits, missing)};
    const uint64_t remainder = dividend.magnitude % divisor.magnitude;
    if (missing >= 0)
        DivideOn(quotient, remainder, divisor.magnitude, dividend.magnitude ? missing : 0);
    else
        DropBits(quotient, remainder, -missing);
    return quotient;
}

struct Outputs {
    uint32_t *overflow, *high, *low, *dropped;

    void Store(uint32_t overflowWord, uint64_t bits, uint32_t droppedWord) const
    {
        *overflow = overflowWord;
        *high = uint32_t(bits >> 32);
        *low = uint32_t(bits);
        *dropped = droppedWord;
    }

    // Negates the four words as one number.
    void StoreNegated(uint32_t overflowWord, uint64_t bits, uint32_t droppedWord) const
    {
        const uint64_t negated = ~bits + !droppedWord;
        Store(~overflowWord + (!droppedWord && !bits), negated, -droppedWord);
    }
};

// With digits of one bit, the overflow word says only whether there was an overflow.
void DivideInto(const Operand& dividend, const Operand& divisor, int32_t resultExp, uint32_t topWord, const Outputs& out, int32_t digitBits = 1)
{
    if (!divisor.magnitude)
        return out.Store(dividend.isNegative ? topWord : INT32_MAX, 0, 0);
    const Quotient quotient = Divide(dividend, divisor, resultExp, digitBits);
    if (dividend.isNegative != divisor.isNegative)
        out.StoreNegated(quotient.overflow.Word(), quotient.bits, quotient.dropped);
    else
        out.Store(quotient.overflow.Word(), quotient.bits, quotient.dropped);
}

uint64_t Join(uint32_t high, uint32_t low) { return uint64_t(high) << 32 | low; }

}  // namespace

void RTFXPDiv32by16(uint32_t dividend, int32_t dividendExp, Bool32 dividendSigned, uint32_t divisor, int32_t divisorExp, Bool32 divisorSigned,
                    uint32_t* overflow, uint32_t* high, uint32_t* low, int32_t resultExp, uint32_t* dropped)
{
    DivideInto(OperandOf(dividend, 32, dividendExp, dividendSigned), OperandOf(uint16_t(divisor), 16, divisorExp, divisorSigned), resultExp,
               dividend, {overflow, high, low, dropped}, 16);
}

void RTFXPDiv64by32(uint32_t dividendHigh, uint32_t dividendLow, int32_t dividendExp, Bool32 dividendSigned, uint32_t divisor,
                    int32_t divisorExp, Bool32 divisorSigned, uint32_t* overflow, uint32_t* high, uint32_t* low, int32_t resultExp,
                    uint32_t* dropped)
{
    DivideInto(OperandOf(Join(dividendHigh, dividendLow), 64, dividendExp, dividendSigned), OperandOf(divisor, 32, divisorExp, divisorSigned),
               resultExp, dividendHigh, {overflow, high, low, dropped});
}

void RTFXPDiv64by64(uint32_t dividendHigh, uint32_t dividendLow, int32_t dividendExp, Bool32 dividendSigned, uint32_t divisorHigh,
                    uint32_t divisorLow, int32_t divisorExp, Bool32 divisorSigned, uint32_t* overflow, uint32_t* high, uint32_t* low,
                    int32_t resultExp, uint32_t* dropped)
{
    DivideInto(OperandOf(Join(dividendHigh, dividendLow), 64, dividendExp, dividendSigned),
               OperandOf(Join(divisorHigh, divisorLow), 64, divisorExp, divisorSigned), resultExp, dividendHigh, {overflow, high, low, dropped});
}

void RTFXPFloat32ToFXP(uint32_t* high, uint32_t* low, OrNull<uint8_t*> overflowed, int32_t wordLength, int32_t integerWordLength, Bool32 isSigned,
                       OverflowMode overflowMode, QuantizationMode quantizationMode, float value)
{
    RTFXPFloat64ToFXP(high, low, overflowed, wordLength, integerWordLength, isSigned, overflowMode, quantizationMode, value);
}

namespace {

struct Format {
    int32_t wordLength, integerWordLength, isSigned;
    OverflowMode overflowMode;
    QuantizationMode quantizationMode;
};

bool ConvertInto(const FXP& value, const Format& format, uint32_t* high, uint32_t* low)
{
    bool overflows = false;
    const FXP result = FXP::ConvertFormat(value, format.wordLength, format.integerWordLength, format.isSigned, format.overflowMode,
                                          format.quantizationMode, nullptr, nullptr, &overflows);
    *high = uint32_t(result.Bits() >> 32);
    *low = uint32_t(result.Bits());
    return overflows;
}

}  // namespace

void RTFXPFloat64ToFXP(uint32_t* high, uint32_t* low, OrNull<uint8_t*> overflowed, int32_t wordLength, int32_t integerWordLength, Bool32 isSigned,
                       OverflowMode overflowMode, QuantizationMode quantizationMode, double value)
{
    if (std::isnan(value))
        value = isSigned ? HUGE_VAL : 0;
    const bool isInfinite = std::isinf(value);
    if (isInfinite) {
        overflowMode = kSaturate;
        quantizationMode = value < 0 ? kRoundTowardNegInf : kRoundTowardPosInf;
    }
    const bool overflows =
        ConvertInto(FXP::InitFromFloat64(value), {wordLength, integerWordLength, isSigned, overflowMode, quantizationMode}, high, low);
    if (overflowed)
        *overflowed = overflows || isInfinite;
}

// Reads an extended number: the sign, 15 bits of exponent and 112 bits of fraction, of which only the upper
// ones are used.
void RTFXPFloatExtToFXP(const void* extended, uint32_t* high, uint32_t* low, OrNull<uint8_t*> overflowed, int32_t wordLength,
                        int32_t integerWordLength, Bool32 isSigned, OverflowMode overflowMode, QuantizationMode quantizationMode)
{
    constexpr int32_t kSpecialExponent = 0x7FFF, kBias = 16383;
    uint64_t words[2];
    std::memcpy(words, extended, sizeof words);
    const int32_t exponent = int32_t(words[0] >> 48 & kSpecialExponent);
    if (exponent == kSpecialExponent) {
        double special = 0;
        FloatExtToFloat64(extended, &special);
        return RTFXPFloat64ToFXP(high, low, overflowed, wordLength, integerWordLength, isSigned, overflowMode, quantizationMode, special);
    }
    const uint64_t fraction = (words[0] & LowBits64(48)) << 15 | words[1] >> 49;
    const uint64_t bits = exponent ? fraction | uint64_t(1) << 63 : fraction;
    const FXP magnitude = FXP::InitFromBits(bits, 64, (exponent ? exponent : 1) - kBias + 1, false).Normalize();
    const bool overflows = ConvertInto(words[0] >> 63 ? magnitude.Negate() : magnitude,
                                       {wordLength, integerWordLength, isSigned, overflowMode, quantizationMode}, high, low);
    if (overflowed)
        *overflowed = overflows;
}

namespace {

// Returns two neighbouring bits of the radicand, whose bit 0 is at the place `shift`.
uint32_t PairOf(uint64_t radicand, int32_t place, int32_t shift)
{
    const int32_t at = place - shift;
    return at > 63 || at < -1 ? 0 : at < 0 ? uint32_t(radicand << 1 & 2) : uint32_t(radicand >> at & 3);
}

}  // namespace

// Computes the root digit by digit, with one more bit than requested, which decides the rounding.
void RTFXPSqrt(uint32_t radicandHigh, uint32_t radicandLow, int32_t radicandLowExp, int32_t radicandHighExp, uint32_t* overflow,
               uint32_t* high, uint32_t* low, int32_t resultExp, uint32_t* dropped, uint32_t* scratch, uint32_t scratchSize)
{
    const Outputs out{overflow, high, low, dropped};
    const int32_t evenBits = radicandHighExp + 1 + ((radicandHighExp + 1) & 1);
    const int32_t count = evenBits / 2 - resultExp + 1;
    if (count <= 0)
        return out.Store(0, 0, 0);
    const uint32_t bits = uint32_t(count) + 2, words = VarBitVector::WordsFor(bits);
    if (scratchSize / 16 < words) {
        DBG_REPORT(kDWarnInternal, "No enough memory in the KQ data space for sqrt");
        return;
    }
    const uint64_t radicand = Join(radicandHigh, radicandLow);
    const int32_t shift = radicandLowExp - 2 * (resultExp - 1);
    VarBitVector remainder(scratch, bits), root(scratch + words, bits), trial(scratch + 2 * words, bits);
    for (int32_t place = 2 * (count - 1); place >= 0; place -= 2) {
        const uint32_t pair = PairOf(radicand, place, shift);
        remainder <<= 2;
        remainder.SetBit(1, pair & 2);
        remainder.SetBit(0, pair & 1);
        trial.Assign(root);
        trial <<= 2;
        trial.SetBit(0, true);
        const bool fits = !VarBitVector::LessThan(remainder, trial);
        if (fits)
            VarBitVector::Subtract(remainder, trial, &remainder);
        root <<= 1;
        root.SetBit(0, fits);
    }
    const bool more = !remainder.IsZero() || (shift < 0 && (radicand & LowBits64(-shift))), half = root.GetBit(0);
    root >>= 1;
    const uint64_t low64 = root.GetLow64();
    root >>= 64;
    out.Store(!root.IsZero(), low64, Dropped(half, more));
}
