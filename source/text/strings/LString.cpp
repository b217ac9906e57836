/*
 * Compares, converts, stores, appends and formats counted strings, with null standing for an empty
 * text. The work meets in a few helpers: comparisons in CompareTexts, storing in LStrFromPtr and
 * appending in AppendText. Resizing a handle can move its block, so a source inside the handle is
 * moved or turned into an offset before the resize, and pointers into the block are read again
 * afterwards. Functions given a handle variable can create the handle, while the appending and
 * printing functions given the handle itself return kArgErr for null.
 */
#include "text/strings/LString.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/FormattedText.h"
#include <algorithm>
#include <cstring>

template <int32_t (*compare)(const void*, const void*, uint32_t)>
static int32_t CompareTexts(OrNull<const void*> a, int32_t aLength, OrNull<const void*> b, int32_t bLength)
{
    // A null text equals an empty one and sorts before any other, so `compare` never receives a
    // null pointer.
    if (!a || !b)
        return (a && aLength > 0) - (b && bLength > 0);
    int32_t difference = compare(a, b, uint32_t(std::min(aLength, bLength)));
    // If the common part is equal, the shorter text sorts first: "ab" against "abcd" gives 2 - 4 =
    // -2.
    return difference ? difference : aLength - bLength;
}

int32_t PtrLenStrCmp(OrNull<const void*> a, int32_t aLength, OrNull<const void*> b, int32_t bLength)
{
    return CompareTexts<BlockCmp>(a, aLength, b, bLength);
}

int32_t PtrLenStrCaseCmp(OrNull<const void*> a, int32_t aLength, OrNull<const void*> b, int32_t bLength)
{
    return CompareTexts<BlockCaseCmp>(a, aLength, b, bLength);
}

static int32_t Length(OrNull<const LStr*> s) { return s ? s->cnt : 0; }
static const uint8_t* Text(OrNull<const LStr*> s) { return s ? s->str : nullptr; }

int32_t LStrCmp(OrNull<const LStr*> a, OrNull<const LStr*> b) { return PtrLenStrCmp(Text(a), Length(a), Text(b), Length(b)); }
int32_t LStrCaseCmp(OrNull<const LStr*> a, OrNull<const LStr*> b) { return PtrLenStrCaseCmp(Text(a), Length(a), Text(b), Length(b)); }

template <class Compare> static int32_t CompareHandles(LStrHandle a, LStrHandle b, Compare compare)
{
    // Handles both nulls here, so that neither is dereferenced below.
    if (LHStrLen(a) == 0 || LHStrLen(b) == 0)
        return LHStrLen(a) - LHStrLen(b);
    return compare(*a, *b);
}

int32_t LHStrCmp(OrNull<LStrHandle> a, OrNull<LStrHandle> b) { return CompareHandles(a, b, LStrCmp); }
int32_t LHStrCaseCmp(OrNull<LStrHandle> a, OrNull<LStrHandle> b) { return CompareHandles(a, b, LStrCaseCmp); }
bool LHStrEqual(OrNull<LStrHandle> a, OrNull<LStrHandle> b) { return LHStrLen(a) == LHStrLen(b) && LHStrCmp(a, b) == 0; }
int32_t PStrLStrCaseCmp(ConstPStr a, OrNull<const LStr*> b) { return PtrLenStrCaseCmp(a + 1, a[0], Text(b), Length(b)); }

// The limit of INT32_MAX cuts nothing in practice, so the caller must guarantee the room.
int32_t LToCStr(OrNull<const LStr*> s, char* to) { return LToCStrN(s, to, INT32_MAX); }

int32_t LToCStrN(OrNull<const LStr*> s, char* to, int32_t size)
{
    // Without room for even the final 0, `to` is left untouched.
    if (size <= 0)
        return 0;
    // One byte is kept for the 0: "hello" with a size of 4 becomes "hel" and returns 3.
    int32_t length = std::min(Length(s), size - 1);
    MoveBlock(Text(s), to, uint32_t(length));
    to[length] = 0;
    return length;
}

MgErr LToCStrNCheckNul(OrNull<const LStr*> s, char* to, int32_t size, OrNull<int32_t*> outLength)
{
    if (size <= 0)
        return kNoErr;
    int32_t length = LToCStrN(s, to, size);
    if (outLength)
        *outLength = length;
    // StrLen stops at the first 0, so a result below the copied length means that a 0 came from
    // the text itself. One behind the cut isn't noticed.
    return StrLen(to) < length ? kZeroByteErr : kNoErr;
}

int32_t LToPStr(OrNull<const LStr*> s, PStr to)
{
    if (Length(s) > 255)
        DBG_REPORT(kDWarnInternal, "LStr truncated when converting to PStr. Original LStr length=" << s->cnt);
    int32_t length = std::min(Length(s), 255);
    MoveBlock(Text(s), to + 1, uint32_t(length));
    to[0] = uint8_t(length);
    return length;
}

// Stores a string at any address, since strings in flattened data needn't be aligned.
static int32_t StoreUnaligned(OrNull<const void*> text, int32_t length, LStr* to)
{
    auto bytes = reinterpret_cast<uint8_t*>(to);
    // The text is moved before the length is written, because a source that overlaps the header
    // would otherwise be overwritten before it is read.
    MoveBlock(text, bytes + kLStrHeader, uint32_t(length));
    memcpy(bytes, &length, sizeof length);
    return length;
}

int32_t PToLStr(OrNull<ConstPStr> p, LStr* to) { return p ? StoreUnaligned(p + 1, p[0], to) : StoreUnaligned(nullptr, 0, to); }
int32_t CStrToLStrBuf(OrNull<const char*> s, LStr* to) { return StoreUnaligned(s, s ? StrLen(s) : 0, to); }

// Keeps header plus text within INT32_MAX, so sizes computed from a checked length can't overflow.
static constexpr int32_t kMaxLength = INT32_MAX - int32_t(kLStrHeader);

MgErr SetLStrHandleSize(LStrHandle* h, int32_t length)
{
    if (!h || length < 0 || length > kMaxLength)
        return kArgErr;
    // A length of 0 asks for size 0, which disposes of the handle. That is why *h is tested before
    // the count is stored.
    MgErr err = DSSetHandleSizeOrDispose(h, length ? kLStrHeader + uint32_t(length) : 0);
    if (!err && *h)
        (**h)->cnt = length;
    return err;
}

// Returns the offset of `text` in the handle's own text; -1 if it lies elsewhere.
static int32_t OffsetInside(OrNull<LStrHandle> h, const void* text)
{
    // The subtraction is unsigned, so an address before the text wraps to a huge number and one
    // comparison checks both ends. In a text of 10 characters, start + 3 gives 3, while start - 1
    // and start + 10 give -1.
    auto offset = reinterpret_cast<uintptr_t>(text) - reinterpret_cast<uintptr_t>(LHStrBuf(h));
    return offset < uint32_t(LHStrLen(h)) ? int32_t(offset) : -1;
}

MgErr LStrFromPtr(LStrHandle* h, int32_t length, OrNull<const void*> text)
{
    if (!text)
        length = 0;
    if (h && length > 0 && OffsetInside(*h, text) >= 0) {
        // `text` is a part of the old text. It is moved to the start before the block shrinks, which may move the block.
        MoveBlock(text, (**h)->str, uint32_t(length));
        return SetLStrHandleSize(h, length);
    }
    // Here the source lies outside the handle's text, so the handle can be resized first and
    // filled afterwards.
    MgErr err = SetLStrHandleSize(h, length);
    if (!err && length > 0)
        MoveBlock(text, (**h)->str, uint32_t(length));
    return err;
}

MgErr SetLStrHandleText(LStrHandle* h, OrNull<const void*> text, int32_t length) { return LStrFromPtr(h, length, text); }

static void ReportFailure(const char* operation, const DbgFmtToDebugStream& text, int32_t length, OrNull<const LStrHandle*> h)
{
    // `h` itself may be null, as that is one of the failures reported.
    const void* handle = h ? *h : nullptr;
    DBG_REPORT(kDPrintf, operation << " FAILED:" << text << ", size " << length << ", " << handle);
}

MgErr CToLHStr(OrNull<const char*> s, LStrHandle* h)
{
    int32_t length = s ? StrLen(s) : 0;
    MgErr err = LStrFromPtr(h, length, s);
    if (err)
        ReportFailure("CToLHStr", DbgFmtCStr(s), length, h);
    return err;
}

MgErr PToLHStr(ConstPStr p, LStrHandle* h)
{
    MgErr err = LStrFromPtr(h, p[0], p + 1);
    if (err)
        ReportFailure("PToLHStr", DbgFmtPStr(p), p[0], h);
    return err;
}

// Appends a text; creates the handle if there is none. With `exact` the handle is just as large as its text. Otherwise it grows
// by half, so that appending many small pieces rarely moves the text.
static MgErr AppendText(LStrHandle* h, const void* text, int32_t length, bool exact)
{
    int32_t oldLength = LHStrLen(*h);
    // Subtracting avoids the overflow that oldLength + length could cause.
    if (length > kMaxLength - oldLength)
        return kMemErr;
    // Must be taken before the resize, after which `text` may point into a block that has moved.
    int32_t offset = OffsetInside(*h, text);
    uint32_t size = kLStrHeader + uint32_t(oldLength + length);
    // `exact` is tested first, so DSGetHandleSize is never asked about a null handle: only
    // LStrAppendCStr can pass one, and it uses `exact`. Otherwise a needed size of 100 allocates
    // 150. As `size` is at most INT32_MAX, half as much again still fits into 32 bits.
    if (exact || size > DSGetHandleSize(*h))
        if (MgErr err = DSSetHandleSizeOrNewHandle(h, exact ? size : size + size / 2))
            return err;
    LStr* s = **h;
    MoveBlock(offset < 0 ? text : s->str + offset, s->str + oldLength, uint32_t(length));
    s->cnt = oldLength + length;
    return kNoErr;
}

MgErr LStrAppendCStr(LStrHandle* h, OrNull<const char*> s)
{
    if (!h)
        return kArgErr;
    // A null `s` changes nothing, but an empty one still gives a null variable a handle with a
    // count of 0.
    return s ? AppendText(h, s, StrLen(s), true) : kNoErr;
}

MgErr LStrAppendLStr(LStrHandle h, OrNull<const LStr*> s) { return h ? AppendText(&h, Text(s), Length(s), true) : kArgErr; }

MgErr LStrAppendLStrEfficient(LStrHandle h, OrNull<const LStr*> s)
{
    if (!h || !s)
        return h ? kNoErr : kArgErr;
    LStr* own = *h;
    const uint32_t length = uint32_t(s->cnt), size = kLStrHeader + uint32_t(own->cnt) + length;
    // Only a text that doesn't fit into the spare room takes the slow path. Below, nothing is
    // resized, so `s` stays valid even if it is the handle's own string.
    if (length > uint32_t(kMaxLength - own->cnt) || size > DSGetHandleSize(h))
        return AppendText(&h, s->str, s->cnt, false);
    MoveBlock(s->str, own->str + own->cnt, length);
    own->cnt += int32_t(length);
    return kNoErr;
}

// The literal's terminator is the one byte appended, and the count includes it.
MgErr LStrAppendNulChar(LStrHandle h) { return h ? AppendText(&h, "", 1, true) : kArgErr; }

MgErr LStrPrintf(LStrHandle h, const char* format, ...)
{
    if (!h)
        return kArgErr;
    va_list args;
    va_start(args, format);
    FormattedText text(format, args);
    va_end(args);
    MgErr err = text.Error();
    // Formatting is finished before the handle changes, so arguments may point into its old text.
    // An empty result keeps the handle, with a count of 0.
    if (!err)
        err = DSSetHandleSize(h, kLStrHeader + uint32_t(text.Length()));
    if (!err) {
        MoveBlock(text.Text(), (*h)->str, uint32_t(text.Length()));
        (*h)->cnt = text.Length();
    }
    return err;
}

MgErr LStrAppendPrintf(LStrHandle h, const char* format, ...)
{
    if (!h)
        return kArgErr;
    va_list args;
    va_start(args, format);
    FormattedText text(format, args);
    va_end(args);
    return text.Error() ? text.Error() : AppendText(&h, text.Text(), text.Length(), true);
}

void LStrToLower(OrNull<LStrHandle> h) { StrToLower(LHStrBuf(h), LHStrLen(h)); }
void LStrToUpper(OrNull<LStrHandle> h) { StrToUpper(LHStrBuf(h), LHStrLen(h)); }

MgErr LStrArrayResize(LStrArrayHandle* array, int32_t count)
{
    constexpr uint32_t kHeader = offsetof(LStrArray, elements);
    if (!array || count < 0)
        return kArgErr;
    if (uint32_t(count) > (UINT32_MAX - kHeader) / sizeof(LStrHandle))
        return kMemErr;
    // Elements are disposed of from the end while the array still holds them: going from 5 to 2
    // frees 4, 3 and 2.
    if (*array)
        for (int32_t i = (**array)->count; i > count;)
            DSDisposeHandleAndClear(&(**array)->elements[--i]);
    if (count == 0)
        return DSDisposeHandleAndClear(array);
    MgErr err = DSResizeHandleClr(array, kHeader + uint32_t(count) * uint32_t(sizeof(LStrHandle)));
    // Stored last, since a null array has no block before the resize.
    if (!err)
        (**array)->count = count;
    return err;
}
