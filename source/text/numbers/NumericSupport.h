// Codes for the types of all numeric values in the engine, and conversion between these types.
#pragma once
#include "core/Types.h"
#include <cstdint>

// Callers may keep flags above the low four bits, so every function in this file uses those four
// bits only. In memory the extended types are doubles; a complex value is its real part followed by
// its imaginary part.
enum NumType : int32_t {  // ORDER NUMTYPE
    iB = 1, iW, iL, iQ,   // signed integers of 8, 16, 32 and 64 bits
    uB, uW, uL, uQ,       // unsigned integers of the same sizes
    fS, fD, fX,           // single, double, extended
    cS, cD, cX,           // complex
};
// A NumType, possibly with flags in the upper bits.
using NumTypeWord = int32_t;
enum NumTypeClass : int32_t { kSignedInt = 0, kUnsignedInt = 1, kFloat = 2, kComplex = 3, kNotNumeric = 64 };

extern const uint8_t gNumClass[16];
extern const uint8_t gNumSize[16];
extern "C" {
inline NumTypeClass NumClass(NumTypeWord type) { return NumTypeClass(gNumClass[type & 15]); }
inline int32_t NumSize(NumTypeWord type) { return gNumSize[type & 15]; }                // in bytes; 0: not numeric
}
// Type of the real and imaginary parts.
inline int32_t ComplexPartType(NumTypeWord complexType) { return (complexType & 15) - (int32_t(cS) - fS); }

// Converts one value. Between integers the low bits are kept, so values wrap. A floating-point
// value is rounded to the nearest integer (ties to even) and limited to the target's range; NaN
// gives the largest integer. A real value becomes the real part of a complex one; a complex value
// is converted by its real part. Source and target may be the same address.
extern "C" void ConvertNum(NumTypeWord sourceType, const void* source, NumTypeWord targetType, void* target);
// Converts count values that lie one after the other. Source and target must not overlap.
void ConvertNumRun(NumTypeWord sourceType, const void* source, NumTypeWord targetType, void* target, int32_t count);

extern "C" {
inline int32_t Min(int32_t a, int32_t b) { return a < b ? a : b; }
inline int32_t Max(int32_t a, int32_t b) { return a > b ? a : b; }
inline int32_t Abs(int32_t a) { return a < 0 ? int32_t(0u - uint32_t(a)) : a; }
}
