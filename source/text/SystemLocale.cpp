#include "text/SystemLocale.h"
#include <algorithm>
#include <stdexcept>

static std::locale MakeSystemLocale()
{
    try {
        return std::locale("");
    } catch (const std::runtime_error&) {
        return std::locale::classic();
    }
}

const std::locale& GetGlobalSystemLocale()
{
    static const std::locale locale = MakeSystemLocale();
    return locale;
}

static char ToLowerInLocale(char c) { return std::tolower(c, GetGlobalSystemLocale()); }
static char16_t ToLowerInLocale(char16_t c) { return char16_t(std::tolower(wchar_t(c), GetGlobalSystemLocale())); }

template <class Char>
static int32_t CompareNoCase(const Char* text, size_t position, size_t count, size_t size, const Char* other,
                             size_t otherLength)
{
    if (position > size)
        throw std::out_of_range("CharTraitsCompareNoCase");
    count = std::min(count, size - position);
    if (!count)
        return 0;
    if (count != otherLength)
        return count < otherLength ? -1 : 1;
    for (const Char* c = text + position; count--; ++c, ++other) {
        const auto a = ToLowerInLocale(*c), b = ToLowerInLocale(*other);
        if (a != b)
            return a < b ? -1 : 1;
    }
    return 0;
}

int32_t CharTraitsCompareNoCase(const char* text, size_t position, size_t count, size_t textLength, const char* other,
                                size_t otherLength)
{
    return CompareNoCase(text, position, count, textLength, other, otherLength);
}

int32_t CharTraitsCompareNoCase(const char16_t* text, size_t position, size_t count, size_t textLength,
                                const char16_t* other, size_t otherLength)
{
    return CompareNoCase(text, position, count, textLength, other, otherLength);
}
