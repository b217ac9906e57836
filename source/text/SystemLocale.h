// The locale that the system runs in, and comparing text without regard to case as it does.
#pragma once
#include <cstdint>
#include <locale>

const std::locale& GetGlobalSystemLocale();  // the plain C locale when the system's isn't installed

// Compares the count characters from position on with the other text: -1, 0 or 1. The shorter one comes first,
// whatever the letters; nothing to compare gives 0. Throws std::out_of_range for a position behind the text.
int32_t CharTraitsCompareNoCase(const char* text, size_t position, size_t count, size_t textLength, const char* other,
                                size_t otherLength);
int32_t CharTraitsCompareNoCase(const char16_t* text, size_t position, size_t count, size_t textLength,
                                const char16_t* other, size_t otherLength);
