#include "core/FloatingPointSupport.h"
#include "core/ExportedInline.h"
#include "core/Rounding.h"
#include "core/SmallHelpers.h"
#include <cmath>
#include <cstring>
#include <limits>

namespace {

constexpr uint64_t kSignBit = 1ull << 63;
constexpr uint64_t kHiddenBit = 1ull << 52;
constexpr uint64_t kFractionMask = kHiddenBit - 1;
constexpr uint64_t kQuietBit = kHiddenBit >> 1;
constexpr int32_t kBiasDifference = 16383 - 1023;
constexpr uint32_t kExtMaxExponent = 0x7FFF;

// The upper half holds the sign, the exponent and 48 bits of the fraction, the lower half the other 64.
struct Binary128 { uint64_t high, low; };

constexpr Binary128 Pack(uint64_t sign, uint64_t exponent, uint64_t fraction52)
{
    return {sign | exponent << 48 | fraction52 >> 4, fraction52 << 60};
}

Binary128 ToBinary128(double value)
{
    uint64_t bits = std::bit_cast<uint64_t>(value);
    uint64_t sign = bits & kSignBit, fraction = bits & kFractionMask;
    switch (GetFPClass(value)) {
    case kFPSignalingNaN: return {uint64_t(kExtMaxExponent) << 48, 1};
    case kFPQuietNaN: return {0x7FFFFFFFFFFFFFFFull, ~0ull};
    case kFPNegInfinity:
    case kFPPosInfinity: return Pack(sign, kExtMaxExponent, 0);
    case kFPNegZero:
    case kFPPosZero: return {sign, 0};
    case kFPNegDenormal:
    case kFPPosDenormal: {
        int32_t shifts = std::countl_zero(fraction) - std::countl_zero(kHiddenBit);
        return Pack(sign, uint64_t(kBiasDifference + 1 - shifts), fraction << shifts & kFractionMask);
    }
    default: return Pack(sign, (bits >> 52 & 0x7FF) + kBiasDifference, fraction);
    }
}

uint64_t RoundHalfUp(uint64_t value, int32_t droppedBits)
{
    return ((value >> (droppedBits - 1)) + 1) >> 1;
}

uint64_t ToFloat64Bits(Binary128 ext)
{
    uint64_t sign = ext.high & kSignBit;
    uint32_t exponent = uint32_t(ext.high >> 48) & kExtMaxExponent;
    if (exponent == 0)
        return sign;
    if (exponent == kExtMaxExponent) {
        if ((ext.high << 16 | ext.low) == 0)
            return sign | std::bit_cast<uint64_t>(gDInfinity);
        return ext.high & 0x8000 ? 0x7FFFFFFFFFFFFFFFull : 0x7FF0000000000001ull;
    }
    int32_t e = int32_t(exponent) - kBiasDifference;
    uint64_t fraction53 = (ext.high << 5 | ext.low >> 59) & (kHiddenBit * 2 - 1);  // one bit more than the result keeps, for rounding
    if (e > 2046)
        return sign | std::bit_cast<uint64_t>(gDInfinity);
    if (e == 2046)  // not rounded up, because the largest double must not become infinite
        return sign | uint64_t(e) << 52 | fraction53 >> 1;
    if (e >= 1)  // if the fraction overflows, the carry correctly increases the exponent
        return sign | ((uint64_t(e) << 52) + RoundHalfUp(fraction53, 1));
    if (e >= -52)
        return sign | RoundHalfUp(kHiddenBit | fraction53 >> 1, 1 - e);
    return sign;
}

template <class Int> Int RoundTo(double x)
{
    // For 64-bit integers, `max` as a double is too large by one. So values equal to it must be limited, too.
    constexpr double max = double(std::numeric_limits<Int>::max()), min = double(std::numeric_limits<Int>::min());
    if (!(x < max))
        return std::numeric_limits<Int>::max();
    return x <= min ? std::numeric_limits<Int>::min() : Int(std::rint(x));
}

}  // namespace

FPClass GetFPClass(double x)
{
    uint64_t bits = std::bit_cast<uint64_t>(x);
    int32_t positive = !(bits & kSignBit);
    switch (std::fpclassify(x)) {
    case FP_NAN: return bits & kQuietBit ? kFPQuietNaN : kFPSignalingNaN;
    case FP_INFINITE: return FPClass(kFPNegInfinity + positive);
    case FP_ZERO: return FPClass(kFPNegZero + positive);
    case FP_SUBNORMAL: return FPClass(kFPNegDenormal + positive);
    default: return FPClass(kFPNegNormal + positive);
    }
}

void Float64ToFloatExt(const double* value, void* ext)
{
    Binary128 bits = ToBinary128(*value);
    std::memcpy(ext, &bits, sizeof bits);
}

void FloatExtToFloat64(const void* ext, double* value)
{
    Binary128 bits;
    std::memcpy(&bits, ext, sizeof bits);
    *value = std::bit_cast<double>(ToFloat64Bits(bits));
}

int8_t Float64ToInt8(double x) { return RoundTo<int8_t>(x); }
int16_t Float64ToInt16(double x) { return RoundTo<int16_t>(x); }
int32_t Float64ToInt32(double x) { return RoundTo<int32_t>(x); }
int64_t Float64ToInt64(double x) { return RoundTo<int64_t>(x); }
uint8_t Float64ToUInt8(double x) { return RoundTo<uint8_t>(x); }
uint16_t Float64ToUInt16(double x) { return RoundTo<uint16_t>(x); }
uint32_t Float64ToUInt32(double x) { return RoundTo<uint32_t>(x); }
uint64_t Float64ToUInt64(double x) { return RoundTo<uint64_t>(x); }

void PolarToRectangular(double* magnitudeInOut, double* angleInOut)
{
    double real = *magnitudeInOut * std::cos(*angleInOut);
    *angleInOut = *magnitudeInOut * std::sin(*angleInOut);
    *magnitudeInOut = real;
}

// External code calls these by name, too.
[[gnu::used]] static const ExportedInline kExported[] = {
    GetSInfinity, GetSNegInfinity, GetDInfinity, GetDNegInfinity, GetDNaN, GetDPi, GetDHalfPi, GetDTwoPi, GetEInfinity, GetENegInfinity,
    GetENaN, GetEPi, GetEHalfPi, GetETwoPi, GetEOne, GetEZero, FloatExtToInt64, FloatExtToUInt64,
    RndToNearest, RndToNearestU32, RndToNearestI64, RndToNearestU64, Pin,
};
