/*
 * Turns a packed version number, one decimal digit in each group of 4 bits, into text.
 * VersionToString makes the text for every mode; the other functions only deliver it as a Pascal
 * string or into a caller's buffer.
 */
#include "core/VersionText.h"
#include <cstring>

static char StageLetter(uint32_t stage)
{
    switch (stage) {
    case 2: return 'd';
    case 4: return 'a';
    case 6: return 'b';
    case 8: return 'r';
    default: return '?';
    }
}

std::string VersionToString(uint32_t version, VersionTextMode mode)
{
    auto digit = [version](int32_t place) { return version >> (28 - 4 * place) & 15; };  // place 0 is the highest digit
    std::string text;
    auto put = [&](int32_t place) { text += char('0' + digit(place)); };

    if (digit(0))
        put(0);
    put(1);
    text += '.';
    put(2);
    bool complete = mode == kVersionComplete;
    // In kVersionText a fix number of 0 is left out, so 0x08204002 becomes 8.2a2.
    if (mode != kVersionMajorMinor && (mode != kVersionText || digit(3))) {
        text += '.';
        put(3);
    }
    bool release = digit(4) == 8;
    // Only kVersionComplete shows the stage of a release: 0x08218000 becomes 8.2.1r0 there, but
    // 8.2.1 in kVersionText.
    if (!complete && (mode != kVersionText || release))
        return text;
    text += StageLetter(digit(4));
    if (digit(5))
        put(5);
    // The build number loses its leading zeros but keeps inner ones: digits 0, 1, 2 give 12, and
    // 1, 0, 5 give 105.
    if (digit(5) || digit(6))
        put(6);
    put(7);
    return text;
}

void VersionToPStr(uint32_t version, PStr text) { VersionToPStrEx(version, text, kVersionText); }

void VersionToPStrEx(uint32_t version, PStr text, VersionTextMode mode)
{
    std::string s = VersionToString(version, mode);
    // The caller provides room for the length byte and the characters. There is no terminator.
    text[0] = uint8_t(s.size());
    std::memcpy(text + 1, s.data(), s.size());
}

int32_t BuildVersionString(uint32_t version, VersionTextMode mode, OrNull<char*> buffer, int32_t bufferSize)
{
    std::string text = VersionToString(version, mode);
    int32_t length = int32_t(text.size());
    if (buffer && bufferSize > 0) {
        std::memset(buffer, 0, bufferSize);
        // The comparison is strict so that a zero byte from the clearing remains as terminator:
        // 8.2.1a2 has 7 characters and needs a buffer of 8.
        if (bufferSize > length)
            std::memcpy(buffer, text.data(), length);
    }
    return length;
}
