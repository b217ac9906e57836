// The digits of integers, in base 2, 8, 10 or 16. Only base 10 shows a sign.
#pragma once
#include "core/Types.h"
#include "text/numbers/NumericSupport.h"
#include <cstdint>

// The length; a terminator follows, so size counts one byte more. The lowest digits are kept when they don't
// all fit: then *ok becomes 0 or, without ok, the debug stream is told.
int32_t NumToStrU64(uint64_t value, char* to, int32_t size, Radix base, OrNull<Bool32*> ok = nullptr);  // size: with room for a 0 behind the digits
int32_t NumToStrU32(uint32_t value, char* to, int32_t size, Radix base, OrNull<Bool32*> ok = nullptr);  // size: with room for a 0 behind the digits
int32_t NumToStrI64(int64_t value, char* to, int32_t size, Radix base, OrNull<Bool32*> ok = nullptr);  // size: with room for a 0 behind the digits
int32_t NumToStrI32(int32_t value, char* to, int32_t size, Radix base, OrNull<Bool32*> ok = nullptr);  // size: with room for a 0 behind the digits
