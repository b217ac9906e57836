// Numbers of every type as text.
#pragma once
#include "platform/OutsideApi.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumToStr.h"
#include "text/numbers/NumericSupport.h"

// The text of the value in the display format kCode (text/numbers/KCode.h); its length. A terminator follows, so size
// counts one byte more; text that doesn't fit is cut and reported. A null value is 0, a time format gives no text.
//
// exponent, which may be null, lets several values share one power of ten in the engineering and SI formats: the
// value is multiplied by 10^*exponent first, then the text is the mantissa alone and *exponent the power chosen.
// An entry of kNoSIPrefix only turns SI prefixes off.
constexpr int32_t kNoSIPrefix = 100;
extern "C" {
int32_t NumToTextEx(OrNull<const void*> value, NumType numType, const KCode* kCode, char* to, int32_t size,
                    uint8_t decimalPoint, OrNull<int32_t*> exponentInOut = nullptr);  // exponentInOut: or kNoSIPrefix
int32_t NumToText(OrNull<const void*> value, NumType numType, KCode kCode, char* to, int32_t size);  // with gDecimalPoint

// Whether fixed notation needs about width characters or fewer in front of the decimal point.
bool FitsFixedNotation(OrNull<const void*> value, NumType numType, int32_t width);

// An integer in base 2, 8, 10 or 16. The 64-bit types are read as 8 bytes, all others as an int32_t.
int32_t IntToStr(const void* value, char* to, int32_t size, Radix base, Bool32 isSigned, IntegerNumType numType);  // size: with room for a 0 behind the digits
OUTSIDE_API int32_t MakeIntStr(const void* value, char* to, int32_t size, Radix base, Bool32 isSigned, IntegerNumType numType);  // size: with room for a 0 behind the digits
int32_t Int32ToDecStr(int32_t value, char* to, int32_t size);  // size: with room for a 0 behind the digits
OUTSIDE_API int32_t UInt32ToDecStr(uint32_t value, char* to, int32_t size);  // size: with room for a 0 behind the digits
}
