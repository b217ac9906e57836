// Numbers and Booleans as text. What cannot be converted throws exception::UnableToConvert.
#pragma once
#include "core/Types.h"
#include "hyx/StringBase.h"
#include "platform/OutsideApi.h"

// 2 to 36; others throw.
using TextRadix = uint32_t;

namespace fq::hyx::osdep {

// Radixes go from 2 to 36; digits above 9 are capital letters, and small ones are read too.
char16_t ConvertDigitToCharacter(uint32_t digit, TextRadix radix);

// Without a prefix. Only radix 10 has a minus; others show the bits of a negative value.
OUTSIDE_API void Int32ToString(WString& text, int32_t value, TextRadix radix);
void UInt32ToString(WString& text, uint32_t value, TextRadix radix);

// Skip blanks, a sign, and in radix 16 "0x"; read up to the first character that is no digit. A text
// without digits is 0. A minus counts in radix 10 only.
int32_t StringToInt32(const WString& text, TextRadix radix);
uint32_t StringToUInt32(const WString& text, TextRadix radix);

// What these stand on, for 8, 16, 32 and 64 bits; the parser for 32 and 64.
template <class Unsigned> WString IntegerToString(Unsigned value, TextRadix radix);
template <class Unsigned> Unsigned StringToInteger(const WString& text, TextRadix radix, bool& negative);

// A null locale is the C library's current one.
void Float64ToString(String& text, double value, OrNull<const char*> locale, bool scientific, int32_t precision);
double StringToFloat64(const String& text, OrNull<const char*> locale);

bool StringToBoolean(const String& text);  // "True" or "False", in any case
bool StringToBoolean(const String& text, bool defaultValue) noexcept;  // the default for any other text

}  // namespace fq::hyx::osdep
