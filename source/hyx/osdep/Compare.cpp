/*
 * Compares texts and ranges without regard to case, and converts wide texts to lower case.
 * Characters that are already equal skip the conversion to upper case. Ranges first pass over
 * their equal beginning in 32-bit words and then go on character by character.
 */
#include "hyx/osdep/Compare.h"
#include "hyx/StringBase.h"
#include <algorithm>
#include <cctype>
#include <cstring>

namespace fq::hyx::osdep {

namespace {

// Goes through uint8_t so that bytes from 0x80 on count as 128 to 255 even where char is signed.
int32_t Number(char c) { return uint8_t(c); }
int32_t Number(char16_t c) { return c; }

template <class Char> int32_t Upper(Char c)
{
    int32_t number = Number(c);
    if (number < 0x80)  // equal in all locales, which are slow to ask
        return number >= 'a' && number <= 'z' ? number - 'a' + 'A' : number;
    // std::toupper takes the values of an unsigned char, so larger numbers must not reach it.
    return number > 0xFF ? number : std::toupper(number);
}

template <class Char> int32_t CompareTexts(const Char* a, const Char* b)
{
    for (; *a && *b; ++a, ++b) {
        if (int32_t difference = *a == *b ? 0 : Upper(*a) - Upper(*b))
            return difference;
    }
    // At least one text has ended here, so its character counts as 0: "abc" against "ab" gives 99,
    // the number of "c".
    return Number(*a) - Number(*b);
}

// Returns how many characters at the start are equal, compared in whole words. Most compared texts are equal
// or begin alike.
template <class Char> size_t EqualWords(const Char* a, const Char* b, size_t count)
{
    constexpr size_t kStep = sizeof(uint32_t) / sizeof(Char);
    size_t i = 0;
    for (uint32_t wordA, wordB; i + kStep <= count; i += kStep) {
        // Copied with memcpy because the texts needn't be aligned for a 32-bit read.
        std::memcpy(&wordA, a + i, sizeof wordA);
        std::memcpy(&wordB, b + i, sizeof wordB);
        if (wordA != wordB)
            break;
    }
    // The caller must still check the rest: the word that differs may do so in case alone, and a
    // tail shorter than a word wasn't compared.
    return i;
}

template <class Char> int32_t CompareRanges(const Char* a, size_t sizeA, const Char* b, size_t sizeB)
{
    size_t common = std::min(sizeA, sizeB);
    for (size_t i = EqualWords(a, b, common); i < common; ++i) {
        if (a[i] == b[i])
            continue;
        if (int32_t difference = Upper(a[i]) - Upper(b[i]))
            return difference;
    }
    // The unsigned difference may wrap, but the cast makes it negative again: sizes 3 and 5 give
    // -2.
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
