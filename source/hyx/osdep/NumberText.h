// Converts numbers and Booleans to text and back. Throws exception::UnableToConvert if that isn't possible.
#pragma once
#include "core/Types.h"
#include "hyx/StringBase.h"
#include "platform/OutsideApi.h"

namespace fq::hyx::osdep {

// These functions throw for a radix below 2 or above 36. Digits above 9 are written as capital letters.
// Small letters are also read.
char16_t ConvertDigitToCharacter(uint32_t digit, uint32_t radix);

// The text has no prefix. Only radix 10 writes a minus sign; any other radix shows the bits of a negative
// value.
CPP_API void Int32ToString(WString& text, int32_t value, uint32_t radix);
void UInt32ToString(WString& text, uint32_t value, uint32_t radix);

// Skip blanks, a sign, and "0x" in radix 16. Then read up to the first character that isn't a digit. A text
// without digits gives 0. A minus sign only has an effect in radix 10.
int32_t StringToInt32(const WString& text, uint32_t radix);
uint32_t StringToUInt32(const WString& text, uint32_t radix);

// The other conversions of integers use these. IntegerToString exists for 8, 16, 32 and 64 bits,
// StringToInteger for 32 and 64.
template <class Unsigned> WString IntegerToString(Unsigned value, uint32_t radix);
template <class Unsigned> Unsigned StringToInteger(const WString& text, uint32_t radix, bool& negative);

// A null locale means the C library's current one.
void Float64ToString(String& text, double value, OrNull<const char*> locale, bool scientific, int32_t precision);
double StringToFloat64(const String& text, OrNull<const char*> locale);

bool StringToBoolean(const String& text);  // accepts "True" and "False", ignoring case
bool StringToBoolean(const String& text, bool defaultValue) noexcept;  // returns the default value for any other text

}  // namespace fq::hyx::osdep
