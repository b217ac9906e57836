#include "platform/TextConversion.h"
#include "platform/Kernel.h"
#include <algorithm>
#include <cerrno>
#include <string>

// Characters of the code page from 0x80 to 0x9F; all other bytes equal their characters' numbers. The five
// bytes that the code page leaves undefined stand for themselves, so that no text is lost in a round trip.
static constexpr char16_t kSpecial[32] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F,
    0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

static char16_t ToWide(uint8_t byte) { return byte < 0x80 || byte > 0x9F ? byte : kSpecial[byte - 0x80]; }

static int32_t ToByte(char16_t character)  // returns -1 if the code page lacks it
{
    if (character < 0x80 || (character > 0x9F && character < 0x100))
        return character;
    auto found = std::find(std::begin(kSpecial), std::end(kSpecial), character);
    return found == std::end(kSpecial) ? -1 : int32_t(0x80 + (found - kSpecial));
}

static int32_t Refuse()
{
    Fail(0x8000 + EINVAL);
    return 0;
}

// Returns how many characters the source has, or 0 if the arguments are invalid.
template <class Character> static int32_t Count(uint32_t codePage, const Character* source, int32_t length, int32_t room)
{
    if (codePage || !source || !length || length < -1)
        return Refuse();
    if (length == -1)
        length = int32_t(std::char_traits<Character>::length(source)) + 1;
    return room && room < length ? Refuse() : length;
}

int32_t MultiByteToWideChar(uint32_t reserved, uint32_t, const char* text, int32_t lengthOrAll, OrNull<char16_t*> wide, int32_t capacity)
{
    int32_t count = Count(reserved, text, lengthOrAll, capacity);
    if (capacity)
        std::transform(text, text + count, wide, ToWide);
    return count;
}

int32_t WideCharToMultiByte(uint32_t reserved, uint32_t, const char16_t* wide, int32_t lengthOrAll, char* text, int32_t capacity,
                            OrNull<const char*> defaultChar, OrNull<int32_t*> usedDefault)
{
    int32_t count = Count(reserved, wide, lengthOrAll, capacity);
    bool lacking = false;
    for (int32_t i = 0; i < count; ++i) {
        int32_t byte = ToByte(wide[i]);
        lacking |= byte < 0;
        if (capacity)
            text[i] = byte >= 0 ? char(byte) : defaultChar ? *defaultChar : '?';
    }
    if (usedDefault)
        *usedDefault = lacking;
    return count;
}

char* PutUtf8(char16_t character, char* to)
{
    if (character >= 0x800)
        *to++ = char(0xE0 | character >> 12);
    *to++ = char(character >= 0x800 ? 0x80 | (character >> 6 & 0x3F) : 0xC0 | character >> 6);
    *to++ = char(0x80 | (character & 0x3F));
    return to;
}
