/*
 * Cuts, joins, compares and sorts strings, and converts them to and from C and Pascal form.
 * StoreJoined and StoreRestOfString are the shared last steps: IndexLineConcat picks a line and
 * joins it to a prefix, while SelectStrip and IndexStrip work out how many bytes to drop and pass
 * on what remains. The conversions to C and Pascal form share PutXStr, which writes into a buffer
 * that its caller has already sized.
 */
#include "services/strings/StringPieces.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/LocaleInfo.h"
#include "text/strings/CString.h"
#include "text/strings/JQSubString.h"
#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

MgErr StoreRestOfString(int32_t length, const uint8_t* text, void* rest, bool byReference)
{
    if (!rest || length < 0)
        return kArgErr;
    // The reference form copies nothing, so the SString is valid only as long as the bytes of the
    // text stay where they are.
    if (!byReference)
        return LStrFromPtr(static_cast<LStrHandle*>(rest), length, text);
    *static_cast<SString*>(rest) = {text, length, 1};
    return kNoErr;
}

bool LiesIn(const uint8_t* text, OrNull<LStrHandle> h) { return h && text >= LHStrBuf(h) && text < LHStrBuf(h) + LHStrLen(h); }

MgErr StoreJoined(int32_t prefixLength, const uint8_t* prefix, std::string_view added, LStrHandle* result)
{
    if (prefixLength <= 0 || !result)
        return LStrFromPtr(result, int32_t(added.size()), added.data());
    // The sum is formed in size_t, because two int32_t lengths may add up to more than an int32_t
    // can hold.
    if (size_t(prefixLength) + added.size() > size_t(kMaxMadeString))
        return kMemErr;
    // Only a prefix that is the whole present content of the result can be extended in place. A
    // part of it must take the way below, or the bytes behind that part would stay in the result.
    if (prefix == LHStrBuf(*result) && prefixLength == LHStrLen(*result))
        return JQSubString(result).Append(added.data(), int32_t(added.size()));
    // Either part may lie in the block of *result, so both are gathered in a separate buffer
    // before that block is rewritten.
    std::string joined(reinterpret_cast<const char*>(prefix), size_t(prefixLength));
    joined += added;
    return LStrFromPtr(result, int32_t(joined.size()), joined.data());
}

bool HasPrefix(int32_t length, const uint8_t* text, int32_t prefixLength, const uint8_t* prefix)
{
    // The lengths are compared first, so that memcmp doesn't read behind the end of a text that is
    // shorter than the prefix.
    return prefixLength <= 0 || (prefixLength <= length && std::memcmp(text, prefix, size_t(prefixLength)) == 0);
}

MgErr CopySubLStr(OrNull<LStrHandle> source, int32_t offset, int32_t length, LStrHandle* destination)
{
    // The offset is limited first, because the limit of the length depends on it. With 5 bytes,
    // offset 3 and length 10 give the last 2 bytes. A negative offset becomes 0 without shortening
    // the length: -2 and 3 give the first 3 bytes.
    offset = std::clamp(offset, 0, LHStrLen(source));
    return LStrFromPtr(destination, std::clamp(length, 0, LHStrLen(source) - offset), LHStrBuf(source) + offset);
}

int32_t GetNextCharacter(OrNull<LStrHandle> string, int32_t offset, LStrHandle* character)
{
    offset = std::clamp(offset, 0, LHStrLen(string));
    // At the end of the string `next` equals `offset`, so an empty string is stored and the length
    // is returned.
    const int32_t next = offset < LHStrLen(string) ? NextCharIndex(LHStrBuf(string), offset) : offset;
    if (const MgErr err = LStrFromPtr(character, next - offset, LHStrBuf(string) + offset)) {
        if (err == kMemErr)
            DBG_REPORT(kDWarn, "GetNextChar out of memory");
        // The variable is set to null along with the disposal, so that the caller isn't left with
        // a handle that no longer exists.
        if (character)
            DSDisposeHandle(std::exchange(*character, nullptr));
        return -1;
    }
    return next;
}

int32_t SubStrCmp(OrNull<const SString*> a, OrNull<const SString*> b)
{
    // This also covers two nulls, which count as equal.
    if (a == b)
        return 0;
    if (!a || !b)
        return a ? 1 : -1;
    return PtrLenStrCmp(a->text, a->length, b->text, b->length);
}

static std::string_view AsView(int32_t length, const uint8_t* text)
{
    return {reinterpret_cast<const char*>(text), size_t(std::max(length, 0))};
}

// Drops one line per round until the index has counted down to 0, then returns what precedes the
// next line end. A negative index skips the loop and gives an empty line.
static std::string_view LineOf(std::string_view text, int32_t index)
{
    for (; index >= 0; index--) {
        const size_t end = text.find_first_of("\r\n");
        if (index == 0)
            return text.substr(0, end);
        if (end == text.npos)
            break;
        // CR LF must go as a pair, or its LF would count as an empty line. For "a\r\nb" and index
        // 1, the end is at 1, 3 bytes are dropped, and "b" is left.
        text.remove_prefix(end + (text.substr(end, 2) == "\r\n" ? 2 : 1));
    }
    return {};
}

MgErr IndexLineConcat(int32_t prefixLength, const uint8_t* prefix, int32_t lineIndex, int32_t length, const uint8_t* text,
                      LStrHandle* result)
{
    return StoreJoined(prefixLength, prefix, LineOf(AsView(length, text), lineIndex), result);
}

MgErr SelectStrip(int32_t length, const uint8_t* text, int32_t firstLength, const uint8_t* first, int32_t secondLength,
                  const uint8_t* second, OrNull<uint8_t*> isFirst, void* rest, Bool32 restByReference)
{
    // An empty first string matches any text, so the second one is then not tried. *isFirst is
    // false both when the second string was removed and when nothing was.
    const bool hasFirst = HasPrefix(length, text, firstLength, first);
    if (isFirst)
        *isFirst = hasFirst;
    int32_t taken = 0;
    if (hasFirst)
        taken = std::max(firstLength, 0);
    else if (HasPrefix(length, text, secondLength, second))
        taken = std::max(secondLength, 0);
    return StoreRestOfString(length - taken, text + taken, rest, restByReference);
}

MgErr IndexStrip(int32_t length, const uint8_t* text, OrNull<const StringElements*> strings, OrNull<int32_t*> index, void* rest,
                 Bool32 restByReference)
{
    int32_t found = -1, taken = 0;
    // The earliest match counts, not the longest: with "ab" before "abc", the text "abcd" gives
    // index 0 and the rest "cd".
    for (int32_t i = 0; strings && strings->first && i < strings->count && found < 0; i++) {
        LStrHandle element;
        // Copying the handle out by bytes makes no demand on the alignment of the elements, whose
        // stride may be any number.
        std::memcpy(&element, strings->first + size_t(i) * strings->stride, sizeof element);
        if (HasPrefix(length, text, LHStrLen(element), LHStrBuf(element))) {
            found = i;
            taken = LHStrLen(element);
        }
    }
    if (index)
        *index = found;
    return StoreRestOfString(length - taken, text + taken, rest, restByReference);
}

// Strings that the locale can't compare count as equal, so the order may contradict itself. A merge sort copes with that.
MgErr LocaleAwareStringArraySort(OrNull<void*> lstrHandles, int32_t count, int32_t stride)
{
    if (!lstrHandles || count < 2)
        return kNoErr;
    if (stride < int32_t(sizeof(LStrHandle)))
        return kArgErr;
    int32_t err = 0;
    // Pointers to the elements are sorted instead of the elements, which stay in place until the
    // order is known.
    std::vector<uint8_t*> order(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; i++)
        order[i] = static_cast<uint8_t*>(lstrHandles) + size_t(i) * stride;
    std::ranges::stable_sort(order, [&](uint8_t* a, uint8_t* b) {
        return CompareStringLocaleAware(reinterpret_cast<LStrHandle*>(a), reinterpret_cast<LStrHandle*>(b), &err) < 0;
    });
    // Whole elements are moved, so data behind the handle travels with its string. They go through
    // a second buffer, since writing them straight back would overwrite elements not yet copied.
    // This happens even if a comparison reported an error.
    std::vector<uint8_t> sorted(size_t(count) * stride);
    for (int32_t i = 0; i < count; i++)
        std::memcpy(&sorted[size_t(i) * stride], order[i], size_t(stride));
    std::memcpy(lstrHandles, sorted.data(), sorted.size());
    return MgErr(err);
}

// -- C and Pascal strings

static void PutXStr(OrNull<LStrHandle> source, uint8_t* to, int32_t length, bool isPascal)
{
    // Both forms take length + 1 bytes: "abc" becomes 3, a, b, c in Pascal form and a, b, c, 0 in
    // C form. A Pascal length must not exceed 255, the most that its one byte can hold.
    if (isPascal)
        *to++ = uint8_t(length);
    MoveBlock(LHStrBuf(source), to, uint32_t(length));
    if (!isPascal)
        to[length] = 0;
}

MgErr LStrToXStr(OrNull<LStrHandle> source, void* destination, XStrFlag flags)
{
    if (!destination)
        return kArgErr;
    const bool isPascal = flags & kXStrPascal;
    const int32_t length = isPascal ? std::min(LHStrLen(source), 255) : LHStrLen(source);
    if (!(flags & kXStrPointer)) {
        if (const MgErr err = DSSetHandleSizeOrNewHandle(destination, uint32_t(length) + 1))
            return err;
        // The block's address is read only after the resizing, which may have moved the block.
        destination = **static_cast<UHandle*>(destination);
    }
    PutXStr(source, static_cast<uint8_t*>(destination), length, isPascal);
    return kNoErr;
}

MgErr XStrToLStr(OrNull<void*> source, LStrHandle* destination, XStrFlag flags)
{
    if (source && !(flags & kXStrPointer))
        source = *static_cast<UHandle>(source);
    const uint8_t* const text = static_cast<const uint8_t*>(source);
    if (!text)
        return LStrFromPtr(destination, 0, nullptr);
    return flags & kXStrPascal ? LStrFromPtr(destination, text[0], text + 1)
                               : LStrFromPtr(destination, int32_t(std::strlen(reinterpret_cast<const char*>(text))), text);
}

static bool AreInnerFlags(XStrFlag flags, const char* routine)
{
    // Only 0 and 1 pass. The result is always a string handle here, so kXStrPointer has no
    // meaning.
    if (flags >= 0 && flags < kXStrPointer)
        return true;
    DBG_REPORT(kDWarn, "Bad flags passed to " << routine << " flags=" << DbgFmtHex(uint32_t(flags)));
    return false;
}

MgErr LStrToInnerLStrXStr(OrNull<LStrHandle> source, LStrHandle* destination, XStrFlag flags)
{
    if (!AreInnerFlags(flags, "LStrToInnerLStrXStr"))
        return kFailureErr;
    const bool isPascal = flags & kXStrPascal;
    const int32_t length = isPascal ? std::min(LHStrLen(source), 255) : LHStrLen(source);
    // The converted bytes are made in a buffer of their own, so `destination` may hold the source
    // itself. The stored length includes the extra byte, so "abc" gives a string of 4 bytes.
    std::string made(size_t(length) + 1, 0);
    PutXStr(source, reinterpret_cast<uint8_t*>(made.data()), length, isPascal);
    return LStrFromPtr(destination, length + 1, made.data());
}

// The string may lack its terminator, or be shorter than its length byte says. Neither makes this read behind its end.
MgErr InnerLStrXStrToLStr(OrNull<LStrHandle> source, LStrHandle* destination, XStrFlag flags)
{
    if (!AreInnerFlags(flags, "InnerLStrXStrToLStr"))
        return kFailureErr;
    const std::string_view held = AsView(LHStrLen(source), LHStrBuf(source));
    std::string_view text = held.substr(0, held.find('\0'));
    // substr would throw for position 1 of an empty string, hence the test. It also cuts a count
    // that is too large: the bytes 5, a, b give "ab".
    if (flags & kXStrPascal)
        text = held.empty() ? held : held.substr(1, uint8_t(held[0]));
    return LStrFromPtr(destination, int32_t(text.size()), text.data());
}
