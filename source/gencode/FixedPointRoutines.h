// Fixed-point numbers in compiled code. Words of up to 64 bits come in two halves, the high one first; an exponent
// is the weight of a word's last bit. Division and square root neither round nor saturate: compiled code does that.
#pragma once
#include "core/Types.h"
#include "types/fixedpoint/FXP.h"
#include <cstdint>

// The power of 2 that a bit stands for, which may be below 0. Of a number it is its last bit's, unless the name says otherwise.
using FXPBitWeight = int32_t;

// What lies below the last bit of a result, as a fraction of it. Compiled code compares it with one half.
enum FXPDropped : uint32_t {
    kFXPExact = 0,
    kFXPBelowHalf = 0x7FFFFFFF,
    kFXPHalf = 0x80000000,
    kFXPAboveHalf = 0x80000001,
};

extern "C" {

// The quotient's last bit has the weight that is asked for. *overflow is not 0 when the quotient takes more than 64
// bits. A negative quotient is negated with overflow and *dropped, as one number of 128 bits. By 0: *overflow is
// the largest number of the dividend's sign, the rest 0.
void RTFXPDiv32by16(uint32_t dividend, FXPBitWeight dividendExp, Bool32 dividendSigned, uint32_t divisor, FXPBitWeight divisorExp, Bool32 divisorSigned,
                    uint32_t* overflow, uint32_t* high, uint32_t* low, FXPBitWeight resultExp, uint32_t* dropped);  // only the divisor's lower half counts
void RTFXPDiv64by32(uint32_t dividendHigh, uint32_t dividendLow, FXPBitWeight dividendExp, Bool32 dividendSigned, uint32_t divisor,
                    FXPBitWeight divisorExp, Bool32 divisorSigned, uint32_t* overflow, uint32_t* high, uint32_t* low, FXPBitWeight resultExp,
                    uint32_t* dropped);
void RTFXPDiv64by64(uint32_t dividendHigh, uint32_t dividendLow, FXPBitWeight dividendExp, Bool32 dividendSigned, uint32_t divisorHigh,
                    uint32_t divisorLow, FXPBitWeight divisorExp, Bool32 divisorSigned, uint32_t* overflow, uint32_t* high, uint32_t* low,
                    FXPBitWeight resultExp, uint32_t* dropped);

// Rounded and saturated by the modes of FXP.h; infinities saturate. What is not a number is 0, or infinite in a
// signed format. *overflowed may be null.
void RTFXPFloat32ToFXP(uint32_t* high, uint32_t* low, OrNull<uint8_t*> overflowed, FXPWordBits wordLength, FXPIntegerBits integerWordLength, Bool32 isSigned,
                       OverflowMode overflowMode, QuantizationMode quantizationMode, float value);
void RTFXPFloat64ToFXP(uint32_t* high, uint32_t* low, OrNull<uint8_t*> overflowed, FXPWordBits wordLength, FXPIntegerBits integerWordLength, Bool32 isSigned,
                       OverflowMode overflowMode, QuantizationMode quantizationMode, double value);
// An extended number has 16 bytes.
void RTFXPFloatExtToFXP(const void* extended, uint32_t* high, uint32_t* low, OrNull<uint8_t*> overflowed, FXPWordBits wordLength,
                        FXPIntegerBits integerWordLength, Bool32 isSigned, OverflowMode overflowMode, QuantizationMode quantizationMode);

// The radicand has no sign, and the weights of its first and last bits. The scratch memory, of the calling unit, takes
// four numbers of as many bits as the root has and two more; when it is too small, nothing is stored.
void RTFXPSqrt(uint32_t radicandHigh, uint32_t radicandLow, FXPBitWeight radicandLowExp, FXPBitWeight radicandHighExp, uint32_t* overflow,
               uint32_t* high, uint32_t* low, FXPBitWeight resultExp, uint32_t* dropped, uint32_t* scratch, uint32_t scratchSize);  // scratch: for 4 roots

}  // extern "C"
