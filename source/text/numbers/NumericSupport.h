// Numeric type codes, which describe every numeric value of the engine, and the conversion between them.
#pragma once
#include "core/Types.h"
#include <cstdint>

using Radix = int32_t;     // to write a number: 2, 8, 10 or 16
using AnyRadix = int32_t;  // to read one: 2 to 36

// Callers keep flags above the low four bits, so every function here looks at those four only.
// In memory the extended types are doubles; a complex value is its real part, then its imaginary part.
enum NumType : int32_t {  // ORDER NUMTYPE
    iB = 1, iW, iL, iQ,   // signed integers of 8, 16, 32 and 64 bits
    uB, uW, uL, uQ,       // unsigned ones
    fS, fD, fX,           // single, double, extended
    cS, cD, cX,           // complex
};
// A NumType, perhaps with flags.
using NumTypeWord = int32_t;
enum NumTypeClass : int32_t { kSignedInt = 0, kUnsignedInt = 1, kFloat = 2, kComplex = 3, kNotNumeric = 64 };

extern const uint8_t gNumClass[16];
extern const uint8_t gNumSize[16];
extern "C" {
inline NumTypeClass NumClass(NumTypeWord type) { return NumTypeClass(gNumClass[type & 15]); }
inline int32_t NumSize(NumTypeWord type) { return gNumSize[type & 15]; }                // in bytes; 0: not numeric
}
inline int32_t ComplexPartType(NumTypeWord complexType) { return (complexType & 15) - (int32_t(cS) - fS); }  // of a complex type

// Between integers the low bits are kept, so values wrap. From a float the nearest integer is taken (ties go to
// the even one) and pinned to the target's range; what is not a number gives the largest. A real value becomes
// the real part of a complex one, and a complex value gives its real part. Source and target may be one place.
extern "C" void ConvertNum(NumTypeWord sourceType, const void* source, NumTypeWord targetType, void* target);
// So many, one after the other. The places must not overlap.
void ConvertNumRun(NumTypeWord sourceType, const void* source, NumTypeWord targetType, void* target, int32_t count);

extern "C" {
inline int32_t Min(int32_t a, int32_t b) { return a < b ? a : b; }
inline int32_t Max(int32_t a, int32_t b) { return a > b ? a : b; }
inline int32_t Abs(int32_t a) { return a < 0 ? int32_t(0u - uint32_t(a)) : a; }
}
