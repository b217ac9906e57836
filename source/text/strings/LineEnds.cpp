/*
 * Turns every "\r", "\n" or pair of both into a single "\n", in place, for 8-bit or 16-bit text,
 * and shrinks a handle to the result.
 */
#include "text/strings/LineEnds.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"

template <class Char> static uint32_t ConvertIn(Char* text, uint32_t length)
{
    // `out` never gets ahead of `i`, so no unread character is overwritten. "a\r\n\r\nb" shrinks
    // from 6 characters to 4.
    Char* out = text;
    for (uint32_t i = 0; i < length; i++) {
        Char c = text[i];
        if (c == '\r' || c == '\n') {
            // A "\r" and a "\n" in a row, in either order, are one line end.
            if (i + 1 < length && text[i + 1] == (c ^ '\r' ^ '\n'))
                i++;
            c = '\n';
        }
        *out++ = c;
    }
    return uint32_t(out - text);
}

uint32_t ConvertLineEnds(uint8_t* text, uint32_t length) { return ConvertIn(text, length); }

static MgErr Convert(OrNull<void*> handle, int32_t start, int32_t wide, const char* operation)
{
    if (!handle) {
        DBG_REPORT(kDWarn, "NULL handle in " << operation);
        return kNoErr;
    }
    uint32_t size = DSGetHandleSize(handle);
    // A negative start becomes a huge offset and fails the range check.
    uint32_t offset = uint32_t(start);
    if (offset > size)
        return kArgErr;
    uint8_t* text = *static_cast<UHandle>(handle) + offset;
    uint32_t length = size - offset;
    // ConvertIn counts characters, not bytes: 8 wide bytes are 4 characters, and one "\r\n" among
    // them leaves 3, or 6 bytes.
    length = wide ? ConvertIn(reinterpret_cast<char16_t*>(text), length / 2) * 2 : ConvertIn(text, length);
    return DSSetHandleSize(handle, offset + length);
}

MgErr StrHConvertToNative(void* handle, int32_t offset, Bool32 wide)
{
    return Convert(handle, offset, wide, "StrHConvertToNative");
}

MgErr StrHConvertFromNative(void* handle, int32_t offset, Bool32 wide)
{
    return Convert(handle, offset, wide, "StrHConvertFromNative");
}
