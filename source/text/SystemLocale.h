// The locale in which the system runs, and comparisons that ignore the case of letters according to
// it.
#pragma once
#include <cstdint>
#include <locale>

const std::locale& GetGlobalSystemLocale();  // the plain C locale if the system's isn't installed

// Compare count characters from position on with the other text, and return -1, 0 or 1. A shorter
// text comes before a longer one, whatever their letters. If there are no characters to compare
// from position on, the result is 0. Throw std::out_of_range for a position behind the end of the
// text.
int32_t CharTraitsCompareNoCase(const char* text, size_t position, size_t count, size_t textLength, const char* other,
                                size_t otherLength);
int32_t CharTraitsCompareNoCase(const char16_t* text, size_t position, size_t count, size_t textLength,
                                const char16_t* other, size_t otherLength);
