// UTF-8 and 16-bit units. Each unit is a character of its own: surrogate pairs are not joined, so a text
// survives the way there and back whatever it holds.
#pragma once
#include "core/Types.h"
#include "hyx/Forward.h"
#include "platform/OutsideApi.h"
#include <memory>

namespace fq::hyx {

// The results end with a 0. A null text is an empty one.
std::unique_ptr<char[]> ConvertWideToUtf8(OrNull<const char16_t*> first, OrNull<const char16_t*> last);
OUTSIDE_API std::unique_ptr<char[]> WideToUtf8(OrNull<const char16_t*> text);
// exception::InvalidSequence: malformed, cut off, or a character of more than 16 bits.
std::unique_ptr<char16_t[]> ConvertUtf8ToWide(OrNull<const char*> text, size_t size);
OUTSIDE_API std::unique_ptr<char16_t[]> Utf8ToWide(OrNull<const char*> text, size_t size);

size_t Utf8Size(const char16_t* first, const char16_t* last);  // in bytes
size_t Utf8Length(const char* text, size_t size);              // in units; throws like the conversion

size_t EncodeUtf8(uint32_t codePoint, OrNull<char*> bytes);  // returns the number of bytes, 1 to 6; null bytes: counts only
// Reads one character, not beyond the end, and returns how many bytes it has; the unit may be null.
size_t DecodeUtf8(const char* text, const char* end, OrNull<char16_t*> unit);  // at least one byte lies before the end

}  // namespace fq::hyx
