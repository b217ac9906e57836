// Fixed-point arithmetic for compiled code. Numbers of up to 64 bits are passed as two words, the high one
// first. An exponent is the weight of a number's last bit, as a power of 2. Division and square root neither
// round nor saturate; compiled code does that afterwards.
#pragma once
#include "core/Types.h"
#include "types/fixedpoint/FXP.h"
#include <cstdint>

// The part of a result below its last bit, as a fraction of that bit. Compiled code compares it with one
// half.
enum FXPDropped : uint32_t {
    kFXPExact = 0,
    kFXPBelowHalf = 0x7FFFFFFF,
    kFXPHalf = 0x80000000,
    kFXPAboveHalf = 0x80000001,
};

extern "C" {

// Divide two numbers. resultExp is the weight of the quotient's last bit. *overflow isn't 0 if the quotient
// needs more than 64 bits. A negative quotient is negated as a single number of 128 bits, which includes
// *overflow and *dropped. Division by 0 sets *overflow to the largest number with the dividend's sign, and
// the other results to 0. RTFXPDiv32by16 only uses the lower half of divisor.
void RTFXPDiv32by16(uint32_t dividend, int32_t dividendExp, Bool32 dividendSigned, uint32_t divisor, int32_t divisorExp, Bool32 divisorSigned,
                    uint32_t* overflow, uint32_t* high, uint32_t* low, int32_t resultExp, uint32_t* dropped);
void RTFXPDiv64by32(uint32_t dividendHigh, uint32_t dividendLow, int32_t dividendExp, Bool32 dividendSigned, uint32_t divisor,
                    int32_t divisorExp, Bool32 divisorSigned, uint32_t* overflow, uint32_t* high, uint32_t* low, int32_t resultExp,
                    uint32_t* dropped);
void RTFXPDiv64by64(uint32_t dividendHigh, uint32_t dividendLow, int32_t dividendExp, Bool32 dividendSigned, uint32_t divisorHigh,
                    uint32_t divisorLow, int32_t divisorExp, Bool32 divisorSigned, uint32_t* overflow, uint32_t* high, uint32_t* low,
                    int32_t resultExp, uint32_t* dropped);

// Convert a floating-point number to fixed point, rounded and saturated according to the modes in FXP.h.
// Infinities saturate. NaN gives 0, or infinity in a signed format. `overflowed` may be null.
void RTFXPFloat32ToFXP(uint32_t* high, uint32_t* low, OrNull<uint8_t*> overflowed, int32_t wordLength, int32_t integerWordLength, Bool32 isSigned,
                       OverflowMode overflowMode, QuantizationMode quantizationMode, float value);
void RTFXPFloat64ToFXP(uint32_t* high, uint32_t* low, OrNull<uint8_t*> overflowed, int32_t wordLength, int32_t integerWordLength, Bool32 isSigned,
                       OverflowMode overflowMode, QuantizationMode quantizationMode, double value);
// extended points to a number of 16 bytes.
void RTFXPFloatExtToFXP(const void* extended, uint32_t* high, uint32_t* low, OrNull<uint8_t*> overflowed, int32_t wordLength,
                        int32_t integerWordLength, Bool32 isSigned, OverflowMode overflowMode, QuantizationMode quantizationMode);

// Computes a square root. The radicand is unsigned; radicandHighExp and radicandLowExp are the weights of its
// first and last bits. scratch is memory of the calling unit, with room for four numbers that are two bits
// longer than the root. If it is too small, nothing is stored.
void RTFXPSqrt(uint32_t radicandHigh, uint32_t radicandLow, int32_t radicandLowExp, int32_t radicandHighExp, uint32_t* overflow,
               uint32_t* high, uint32_t* low, int32_t resultExp, uint32_t* dropped, uint32_t* scratch, uint32_t scratchSize);

}  // extern "C"
