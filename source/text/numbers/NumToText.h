// Converts numbers of every type to text.
#pragma once
#include "platform/OutsideApi.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumToStr.h"
#include "text/numbers/NumericSupport.h"

// Writes the value in the display format kCode (see text/numbers/KCode.h) and returns the text's
// length. A terminator follows, for which size must include one byte. Text that doesn't fit is cut
// and reported. A null value stands for 0; a time format gives no text.
//
// exponentInOut, which may be null, lets several values share one power of ten in the engineering
// and SI formats. The value is first multiplied by 10^*exponentInOut. Then the text is only the
// mantissa, and *exponentInOut becomes the power of ten that was chosen. If it is kNoSIPrefix on
// entry, its only effect is to turn SI prefixes off.
constexpr int32_t kNoSIPrefix = 100;
extern "C" {
int32_t NumToTextEx(OrNull<const void*> value, NumType numType, const KCode* kCode, char* to, int32_t size,
                    uint8_t decimalPoint, OrNull<int32_t*> exponentInOut = nullptr);
int32_t NumToText(OrNull<const void*> value, NumType numType, KCode kCode, char* to, int32_t size);  // with gDecimalPoint

// Whether fixed notation needs at most about width characters in front of the decimal point. A small number needs as many as it has
// zeros behind the point, so that it isn't shown as 0; numbers below `least` only need as many as that one.
bool FitsFixedNotation(OrNull<const void*> value, NumType numType, int32_t width, double least = 0);

// Write an integer in base 2, 8, 10 or 16. The 64-bit types are read as 8 bytes, all others as an
// int32_t. size includes one byte for a 0 behind the digits.
int32_t IntToStr(const void* value, char* to, int32_t size, int32_t base, Bool32 isSigned, IntegerNumType numType);
OUTSIDE_API int32_t MakeIntStr(const void* value, char* to, int32_t size, int32_t base, Bool32 isSigned, IntegerNumType numType);
int32_t Int32ToDecStr(int32_t value, char* to, int32_t size);
OUTSIDE_API int32_t UInt32ToDecStr(uint32_t value, char* to, int32_t size);
}
