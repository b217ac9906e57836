#include "hyx/osdep/Compare.h"
#include "hyx/StringBase.h"
#include <algorithm>
#include <cctype>
#include <cstring>

namespace fq::hyx::osdep {

namespace {

int32_t Upper(char c) { return std::toupper(uint8_t(c)); }
int32_t Upper(char16_t c) { return c > 0xFF ? c : std::toupper(c); }
int32_t Number(char c) { return uint8_t(c); }
int32_t Number(char16_t c) { return c; }

template <class Char> int32_t CompareTexts(const Char* a, const Char* b)
{
    for (; *a && *b; ++a, ++b) {
        if (int32_t difference = *a == *b ? 0 : Upper(*a) - Upper(*b))
            return difference;
    }
    return Number(*a) - Number(*b);
}

template <class Char> int32_t CompareRanges(const Char* a, size_t sizeA, const Char* b, size_t sizeB)
{
    size_t common = std::min(sizeA, sizeB);
    if (std::memcmp(a, b, common * sizeof(Char))) {  // mostly they are equal as they stand
        for (size_t i = 0; i < common; ++i) {
            if (int32_t difference = a[i] == b[i] ? 0 : Upper(a[i]) - Upper(b[i]))
                return difference;
        }
    }
    return int32_t(sizeA - sizeB);
}

}  // namespace

int32_t CompareNoCase(const char* a, const char* b) { return CompareTexts(a, b); }
int32_t CompareNoCase(const char16_t* a, const char16_t* b) { return CompareTexts(a, b); }

int32_t CompareRangeNoCase(const char* first1, const char* last1, const char* first2, const char* last2)
{
    return CompareRanges(first1, last1 - first1, first2, last2 - first2);
}
int32_t CompareRangeNoCase(const char16_t* first1, const char16_t* last1, const char16_t* first2, const char16_t* last2)
{
    return CompareRanges(first1, last1 - first1, first2, last2 - first2);
}

int32_t CompareWide(const char16_t* a, const char16_t* b)
{
    for (; *a && *a == *b; ++a, ++b) {
    }
    return *a - *b;
}

uint32_t towlower(uint32_t c) { return c > 0xFF ? c : std::tolower(int32_t(c)); }

void ToLower(WString& text) { std::transform(text.begin(), text.end(), text.begin(), towlower); }

}  // namespace fq::hyx::osdep
