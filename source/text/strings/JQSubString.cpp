/*
 * Implements a string that views text in someone else's storage and can edit it there. The
 * constructors record the kind of storage in m_class and what is needed to resize it in m_store.
 * Replace, Set and Append are the basis of the other edits; they change the length, mostly through
 * Resize, which picks the method for the storage, and then move the bytes. Resizing may move the
 * text, so dataPtr and length are renewed each time. Source text that lies in the string itself is
 * therefore copied before an edit.
 */
#include "text/strings/JQSubString.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/HandleData.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/FormattedText.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <string_view>

JQSubString::JQSubString(const char* s) : JQSubString(s, StrLen(s)) {}
JQSubString::JQSubString(OrNull<LStrHandle> h) : JQSubString(LHStrBuf(h), LHStrLen(h)) {}
JQSubString::JQSubString(const LStrHandle* h) : JQSubString(*h) {}

// Stores the address of the caller's handle variable, which ResizeHandle passes on for resizing.
// The variable must outlive this object.
JQSubString::JQSubString(LStrHandle* h) : JQSubString(LHStrBuf(*h), LHStrLen(*h), kHandleVariable, h) {}

// The store holds the capacity itself, cast to a pointer, and Resize casts it back. A capacity of
// 64 allows 63 bytes of text.
JQSubString::JQSubString(int32_t capacity, uint8_t* buffer, int32_t textLength)
    : JQSubString(buffer, textLength, kBuffer, reinterpret_cast<void*>(capacity))
{
}

JQSubString JQSubString::OverPStr(PStr p) { return JQSubString(p + 1, p[0], kPStr, p); }

// The offset is that of the length byte. The handle is stored rather than a pointer, because the
// block may move when it is resized.
JQSubString JQSubString::OverPStrInHandle(UHandle h, int32_t offset)
{
    return JQSubString(*h + offset + 1, (*h)[offset], kPStrInHandle, h);
}

// -- Reading

int32_t JQSubString::Compare(OrNull<const void*> text, int32_t textLength) const
{
    return PtrLenStrCmp(dataPtr, length, text, textLength);
}

int32_t JQSubString::CaseCompare(OrNull<const void*> text, int32_t textLength) const
{
    return PtrLenStrCaseCmp(dataPtr, length, text, textLength);
}

int32_t JQSubString::Compare(const char* s) const { return Compare(s, StrLen(s)); }
int32_t JQSubString::Compare(const JQSubString& other) const { return Compare(other.dataPtr, other.length); }
int32_t JQSubString::CaseCompare(const JQSubString& other) const { return CaseCompare(other.dataPtr, other.length); }
bool JQSubString::CompareNCChar(char a, char b) { return ToLower(uint8_t(a)) == ToLower(uint8_t(b)); }

static std::string_view View(const void* text, int32_t length)
{
    return {static_cast<const char*>(text), uint32_t(length)};
}

int32_t JQSubString::Find(OrNull<const void*> pattern, int32_t patternLength, int32_t start) const
{
    start = std::max(start, 0);
    // A failed search gives npos, which becomes -1 in the cast. A start at or behind the end finds
    // nothing, not even an empty pattern.
    return start < length ? int32_t(View(dataPtr, length).find(View(pattern, patternLength), uint32_t(start))) : -1;
}

int32_t JQSubString::FindFirstOf(const void* set, int32_t setLength, int32_t start) const
{
    // Needs no check of the upper limit, because find_first_of returns npos for a start behind the
    // end.
    return int32_t(View(dataPtr, length).find_first_of(View(set, setLength), uint32_t(std::max(start, 0))));
}

int32_t JQSubString::FindNoCase(const void* pattern, int32_t patternLength, int32_t start) const
{
    // Stops as soon as the rest is shorter than the pattern, so the comparison doesn't read past
    // the text.
    for (int32_t at = std::max(start, 0); at < length && patternLength <= length - at; at++)
        if (BlockCaseCmp(dataPtr + at, pattern, uint32_t(patternLength)) == 0)
            return at;
    return -1;
}

int32_t JQSubString::Find(const char* pattern, int32_t start) const { return Find(pattern, StrLen(pattern), start); }
int32_t JQSubString::FindFirstOf(const char* set, int32_t start) const { return FindFirstOf(set, StrLen(set), start); }

int32_t JQSubString::Find(const JQSubString& pattern, int32_t start) const
{
    return Find(pattern.dataPtr, pattern.length, start);
}

int32_t JQSubString::FindNoCase(const char* pattern, int32_t start) const
{
    return FindNoCase(pattern, StrLen(pattern), start);
}

void JQSubString::ToCStr(char* to, int32_t size) const
{
    if (size <= 0) {
        DBG_REPORT(kDWarn, "Bad Arg");
        return;
    }
    // Longer text is cut to leave room for the terminator: with a size of 4, hello becomes hel.
    int32_t copied = std::min(size - 1, length);
    MoveBlock(dataPtr, to, uint32_t(copied));
    to[copied] = 0;
}

void JQSubString::ToPStr(PStr to) const
{
    // The length byte can't count further than 255, and longer text is cut. `to` needs room for up
    // to 256 bytes, and no terminator is written.
    int32_t copied = std::min(255, length);
    MoveBlock(dataPtr, to + 1, uint32_t(copied));
    to[0] = uint8_t(copied);
}

MgErr JQSubString::ToStdString(std::string* out) const
{
    try {
        out->assign(dataPtr, dataPtr + length);
        return kNoErr;
    } catch (...) {
        return GetExceptionInCatch(_fileName_, __LINE__).err();
    }
}

// -- Editing

MgErr JQSubString::Resize(int32_t newLength)
{
    if (newLength < 0)
        return kArgErr;
    switch (m_class) {
    case kReadOnly:
        return kArgErr;
    case kPStr:
        // The limit of 255 allows 254 bytes of text, so that length byte, text and terminator fit
        // in 256 bytes.
        return ResizeInBuffer(newLength, 255, static_cast<PStr>(m_store));
    case kBuffer:
        return ResizeInBuffer(newLength, int32_t(reinterpret_cast<intptr_t>(m_store)), nullptr);
    case kHandleVariable:
        return ResizeHandle(newLength, static_cast<LStrHandle*>(m_store));
    case kPStrInHandle:
        return ResizePStrInHandle(newLength, static_cast<UHandle>(m_store));
    case kLocal:
        return ResizeLocal(newLength, static_cast<LocalStore*>(m_store));
    }
    return kArgErr;
}

// Changes the length of a text in a buffer of `capacity` bytes, the last of which is for a terminator.
MgErr JQSubString::ResizeInBuffer(int32_t newLength, int32_t capacity, OrNull<PStr> lengthByte)
{
    if (newLength >= capacity)
        return kArgErr;
    length = newLength;
    dataPtr[length] = 0;
    if (lengthByte)
        *lengthByte = uint8_t(length);
    return kNoErr;
}

MgErr JQSubString::ResizeHandle(int32_t newLength, LStrHandle* h)
{
    MgErr err = SetLStrHandleSize(h, newLength);
    // Read back even after an error, so that the view matches what the handle contains now.
    dataPtr = LHStrBuf(*h);
    length = LHStrLen(*h);
    return err;
}

MgErr JQSubString::ResizePStrInHandle(int32_t newLength, UHandle h)
{
    if (newLength > 255)
        return kArgErr;
    // Computed before the handle is resized, because afterwards dataPtr may point to the block's
    // old place.
    uint32_t start = uint32_t(dataPtr - *h);
    uint32_t oldSize = DSGetHandleSize(h);
    uint32_t newSize = oldSize - uint32_t(length) + uint32_t(newLength);
    uint32_t rest = oldSize - start - uint32_t(length);
    // The text behind the string has to survive. When shrinking, it moves down before the block is
    // cut; when growing, it moves up after the block was enlarged. With a block of 10 bytes, start
    // 1 and a length going from 3 to 5, the new size is 12, and the 6 remaining bytes move from
    // offset 4 to 6.
    if (newSize < oldSize)
        MoveBlock(dataPtr + length, dataPtr + newLength, rest);
    if (MgErr err = DSSetHandleSize(h, newSize))
        return err;
    dataPtr = *h + start;
    if (newSize > oldSize)
        MoveBlock(dataPtr + length, dataPtr + newLength, rest);
    length = newLength;
    // The length byte lies directly before the text.
    dataPtr[-1] = uint8_t(length);
    return kNoErr;
}

MgErr JQSubString::ResizeLocal(int32_t newLength, LocalStore* local)
{
    if (newLength < int32_t(sizeof local->buffer)) {
        // The text returns from the handle to the buffer. It has to be copied before the handle is
        // disposed of, and only the part that remains is needed.
        if (local->handle) {
            MoveBlock(dataPtr, local->buffer, uint32_t(newLength));
            DSDisposeHandleAndClear(&local->handle);
        }
        dataPtr = local->buffer;
    } else {
        // Noted before the call below, which fills in the handle. Only a text that was in the
        // buffer until now has to be copied over.
        bool wasInBuffer = !local->handle;
        if (MgErr err = SetLStrHandleSize(&local->handle, newLength))
            return err;
        dataPtr = (*local->handle)->str;
        if (wasInBuffer)
            MoveBlock(local->buffer, dataPtr, uint32_t(length));
    }
    length = newLength;
    return kNoErr;
}

JQLocalString::~JQLocalString() { DSDisposeHandle(m_local.handle); }

// Returns true if `text` lies in memory that an edit of this string may move.
bool JQSubString::Holds(OrNull<const void*> text) const
{
    if (m_class == kPStrInHandle) {
        // Tests the whole block, because resizing this string also moves whatever lies behind it
        // in the same handle.
        UHandle h = static_cast<UHandle>(m_store);
        return text >= *h && text < *h + DSGetHandleSize(h);
    }
    return text >= dataPtr && text < dataPtr + length;
}

MgErr JQSubString::Replace(OrNull<const void*> text, int32_t textLength, int32_t atOrEnd, int32_t count)
{
    // A negative position, or one behind the end, means the end.
    if (atOrEnd < 0 || atOrEnd > length)
        atOrEnd = length;
    if (textLength < 0 || count < 0 || count > length - atOrEnd) {
        DBG_REPORT(kDWarn, "BadParams");
        DBG_REPORT(kDPrintf, "Bad Params:at:" << atOrEnd << "\tdstLen:" << count << "\tSize:" << length << " \n");
        return kArgErr;
    }
    if (m_class == kReadOnly) {
        DBG_REPORT(kDPrintf, "Can't Change Fixed Strings!");
        return kArgErr;
    }
    // Resizing or moving the rest could destroy the source before it is read, so it is copied
    // first. The copy lies outside this string, so the second call goes straight on.
    if (Holds(text)) {
        JQLocalString copy;
        MgErr err = copy.Set(text, textLength);
        return err ? err : Replace(copy, atOrEnd, count);
    }

    int32_t rest = length - atOrEnd - count;
    // Checked before the new length is computed, so that the sum can't overflow.
    if (textLength > INT32_MAX - length)
        return kMemErr;
    // Growing makes room before the rest moves up; shrinking moves the rest down first and cuts
    // the end last. Replacing 2 bytes of abcdef at 1 by X moves the 3 bytes of def from 3 to 2,
    // and then sets the length to 5.
    if (textLength > count)
        if (MgErr err = Resize(length + textLength - count))
            return err;
    MoveBlock(dataPtr + atOrEnd + count, dataPtr + atOrEnd + textLength, uint32_t(rest));
    // With a null text, the gap is made but not filled.
    if (text)
        MoveBlock(text, dataPtr + atOrEnd, uint32_t(textLength));
    return textLength < count ? Resize(atOrEnd + textLength + rest) : kNoErr;
}

MgErr JQSubString::Set(OrNull<const void*> text, int32_t textLength)
{
    if (Holds(text)) {
        JQLocalString copy;
        MgErr err = copy.Set(text, textLength);
        return err ? err : Set(copy);
    }
    // The storage also decides here whether the text may change: a read-only string fails with
    // kArgErr.
    MgErr err = Resize(textLength);
    if (!err)
        MoveBlock(text, dataPtr, uint32_t(textLength));
    return err;
}

MgErr JQSubString::Set(const char* s) { return Set(s, StrLen(s)); }
MgErr JQSubString::Set(ConstPStr p) { return Set(p + 1, p[0]); }
MgErr JQSubString::Set(const JQSubString& s) { return Set(s.dataPtr, s.length); }
MgErr JQSubString::Set(const LStrHandle* h) { return Set(LHStrBuf(*h), LHStrLen(*h)); }

MgErr JQSubString::Replace(const JQSubString& text, int32_t atOrEnd, int32_t count)
{
    return Replace(text.dataPtr, text.length, atOrEnd, count);
}

MgErr JQSubString::Insert(OrNull<const void*> text, int32_t textLength, int32_t atOrEnd) { return Replace(text, textLength, atOrEnd, 0); }
MgErr JQSubString::Insert(const char* s, int32_t atOrEnd) { return Insert(s, StrLen(s), atOrEnd); }

// Appends a text. Most texts grow piece by piece in a handle, which needs less work than inserting in the middle.
MgErr JQSubString::Append(OrNull<const void*> text, int32_t textLength)
{
    // The short way is only for a handle variable and a source outside the string. Everything
    // else, including bad arguments, goes through Replace.
    if (m_class != kHandleVariable || textLength <= 0 || !text || Holds(text))
        return Insert(text, textLength, length);
    const int32_t start = length;
    const auto h = static_cast<LStrHandle*>(m_store);
    // If the block can grow where it is, only the count in its header has to be updated by hand.
    // Otherwise ResizeHandle does all of it and renews dataPtr and length.
    if (*h && GrowHandleInPlace(reinterpret_cast<UHandle>(*h), kLStrHeader + start + textLength)) {
        dataPtr = (**h)->str;
        length = (**h)->cnt = start + textLength;
    } else if (textLength > INT32_MAX - start)
        return kMemErr;
    else if (const MgErr err = ResizeHandle(start + textLength, h))
        return err;
    // Uses the old length as the position, because `length` already includes the new text.
    MoveBlock(text, dataPtr + start, uint32_t(textLength));
    return kNoErr;
}

MgErr JQSubString::Append(const char* s) { return Append(s, StrLen(s)); }
MgErr JQSubString::Append(const JQSubString& s) { return Append(s.dataPtr, s.length); }

MgErr JQSubString::ReplaceAll(const JQSubString& find, const JQSubString& replacement, OrNull<int32_t*> count)
{
    try {
        // Works on copies, so `find` and `replacement` may be views of this same string.
        std::string text(View(dataPtr, length));
        int32_t replaced = StdStringReplaceAll(&text, std::string(View(find.dataPtr, find.length)),
                                               std::string(View(replacement.dataPtr, replacement.length)));
        // The count is stored even if it is 0. In that case the string isn't touched, so a
        // read-only string returns an error only if something was found.
        if (count)
            *count = replaced;
        return replaced ? Set(text.data(), int32_t(text.size())) : kNoErr;
    } catch (...) {
        return GetExceptionInCatch(_fileName_, __LINE__).err();
    }
}

// -- Formatting

MgErr JQSubStringPrintf(JQSubString* s, const char* format, va_list args, bool append)
{
    if (!s) {
        DBG_REPORT(kDWarn, "Bad string ptr");
        return kArgErr;
    }
    FormattedText text(format, args);
    // If formatting fails, the string keeps its old text.
    if (text.Error())
        return text.Error();
    return append ? s->Append(text.Text(), text.Length()) : s->Set(text.Text(), text.Length());
}

MgErr Printf(JQSubString* s, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    MgErr err = JQSubStringPrintf(s, format, args, false);
    va_end(args);
    return err;
}

MgErr AppendPrintf(JQSubString* s, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    MgErr err = JQSubStringPrintf(s, format, args, true);
    va_end(args);
    return err;
}

// -- Handles

void LHStrToCStr(const LStrHandle* h, char* to, int32_t size) { JQSubString(h).ToCStr(to, size); }
// Goes through a temporary view, so the limit of 255 bytes applies here too, and the handle is
// only read.
void LHStrToPStr(const LStrHandle* h, PStr to) { JQSubString(h).ToPStr(to); }
MgErr LHStrToStdString(const LStrHandle* h, std::string* out) { return JQSubString(h).ToStdString(out); }
