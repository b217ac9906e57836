/*
 * Matches text against name lists, reads numbers from 64-bit fields and steps through text by
 * character.
 */
#include "text/strings/TextScan.h"
#include "text/strings/LString.h"

FontRec** gFtab;

int32_t MatchNameListAt(const LStrHandle* names, int32_t count, const void* text, int32_t length, OrNull<int32_t*> offsetInOut)
{
    int32_t start = offsetInOut ? *offsetInOut : 0;
    const uint8_t* at = static_cast<const uint8_t*>(text) + start;
    for (int32_t i = 0; i < count; i++) {
        int32_t nameLength = LHStrLen(names[i]);
        // A name need only match the beginning of the remaining text, so "in" listed before "int"
        // wins for "int".
        if (nameLength > length - start || PtrLenStrCaseCmp(LHStrBuf(names[i]), nameLength, at, nameLength))
            continue;
        if (offsetInOut)
            *offsetInOut = start + nameLength;
        return i;
    }
    return -1;
}

int32_t ReadSizedField(const void* eightBytes, int32_t size, int32_t)
{
    // The high half is stored first, so the second word is the low one.
    int32_t low = static_cast<const int32_t*>(eightBytes)[1];
    return size == 4 || size == 8 ? low : low & 0xFFFF;
}

int32_t ReadSizedField32(const void* eightBytes) { return ReadSizedField(eightBytes, 4); }

int32_t NextCharIndexInFont(const void*, int32_t index, int32_t fontIndex)
{
    uint16_t flags = gFtab ? (*gFtab)[fontIndex].flags : uint16_t(kFontSystemRules);
    // Two-byte characters start at even indexes: 4 leads to 6, and 5 also to 6.
    bool twoBytes = !(flags & kFontSystemRules) && (flags & kFontTwoByte) && index % 2 == 0;
    return index + (twoBytes ? 2 : 1);
}
