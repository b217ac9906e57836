// Converts between UTF-8 and UTF-16. Each 16-bit unit is encoded as a character of its own. Surrogate pairs
// are not joined, so that any text is unchanged after both conversions.
#pragma once
#include "core/Types.h"
#include "hyx/Forward.h"
#include "platform/OutsideApi.h"
#include <memory>

namespace fq::hyx {

// The results end with a 0. Null counts as an empty text.
std::unique_ptr<char[]> ConvertWideToUtf8(OrNull<const char16_t*> first, OrNull<const char16_t*> last);
CPP_API std::unique_ptr<char[]> WideToUtf8(OrNull<const char16_t*> text);
// Throws exception::InvalidSequence if the text is malformed or cut off, or has a character of more than 16
// bits.
std::unique_ptr<char16_t[]> ConvertUtf8ToWide(OrNull<const char*> text, size_t size);
CPP_API std::unique_ptr<char16_t[]> Utf8ToWide(OrNull<const char*> text, size_t size);

size_t Utf8Size(const char16_t* first, const char16_t* last);  // returns the number of bytes
size_t Utf8Length(const char* text, size_t size);              // returns the number of 16-bit units; throws exception::InvalidSequence

size_t EncodeUtf8(uint32_t codePoint, OrNull<char*> bytes);  // returns the number of bytes, 1 to 6; only counts them if bytes is null
// Reads one character and returns its size in bytes. At least one byte must lie before `end`, and none is read
// beyond it. `unit` may be null.
size_t DecodeUtf8(const char* text, const char* end, OrNull<char16_t*> unit);

}  // namespace fq::hyx
