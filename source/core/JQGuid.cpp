#include "core/JQGuid.h"
#include "core/SmallHelpers.h"
#include "platform/Host.h"
#include <cstring>

// The text shows the bytes in the order in which they lie in memory, since the processor is big-endian.
static constexpr char kForm[] = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";

void MakeRandomGUID(JQGuidType* guid)
{
    uint32_t words[4];
    for (uint32_t& word : words)
        word = SystemRandom();
    std::memcpy(guid, words, sizeof words);
}

int32_t GuidEquals(const JQGuidType* a, const JQGuidType* b) { return std::memcmp(a, b, sizeof *a) == 0; }

GuidTextFault ReadGUIDText(const char* text, JQGuidType* guid)
{
    uint8_t bytes[sizeof *guid] = {};
    uint32_t digits = 0;
    for (const char* form = kForm; *form; form++, text++) {
        const int32_t digit = HexDigitValue(*text);
        if (*form != 'x') {
            if (*text != *form)
                return GuidTextFault::kNoSeparator;
            continue;
        }
        if (digit < 0)
            return GuidTextFault::kNoDigit;
        bytes[digits / 2] = uint8_t(bytes[digits / 2] << 4 | digit);
        digits++;
    }
    std::memcpy(guid, bytes, sizeof bytes);
    return GuidTextFault::kNone;
}

MgErr ParseGUIDText(const char* text, OrNull<JQGuidType*> guid)
{
    JQGuidType read;
    if (!text)
        return kArgErr;
    if (std::strlen(text) != sizeof kForm - 1 || ReadGUIDText(text, &read) != GuidTextFault::kNone)
        return kGuidTextErr;
    if (guid)
        *guid = read;
    return kNoErr;
}

MgErr GUIDToText(const JQGuidType* guid, char text[37])
{
    if (!text)
        return kNoErr;
    auto* bytes = reinterpret_cast<const uint8_t*>(guid);
    uint32_t digits = 0;
    for (uint32_t i = 0; i < sizeof kForm; i++) {
        text[i] = kForm[i];
        if (kForm[i] != 'x')
            continue;
        uint8_t byte = bytes[digits / 2];
        text[i] = "0123456789abcdef"[digits % 2 ? byte & 15 : byte >> 4];
        digits++;
    }
    return kNoErr;
}
