#include "text/strings/SearchReplace.h"
#include "core/memory/MemoryManager.h"
#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

using Bytes = std::string_view;

static Bytes BytesIn(const void* text, int32_t length) { return Bytes(static_cast<const char*>(text), std::max(length, 0)); }
static Bytes BytesOf(OrNull<LStrHandle> string) { return BytesIn(LHStrBuf(string), LHStrLen(string)); }

namespace {
// A text that remains valid while another string is changed: it is copied if it lies in that string.
class Kept {
public:
    Kept(Bytes text, Bytes changing) : m_text(text)
    {
        if (text.data() + text.size() > changing.data() && text.data() < changing.data() + changing.size())
            m_text = m_copy = text;
    }
    Kept(const Kept&) = delete;
    operator Bytes() const { return m_text; }

private:
    std::string m_copy;
    Bytes m_text;
};
}

static MgErr SetLength(LStrHandle* string, int64_t length)
{
    if (!length)
        return DSDisposeHandle(std::exchange(*string, nullptr));
    if (length > INT32_MAX - int64_t(kLStrHeader))
        return kMemErr;
    const MgErr err = DSSetHandleSizeOrNewHandle(string, kLStrHeader + length);
    if (!err)
        (**string)->cnt = length;
    return err;
}

MgErr ReplaceSubString(LStrHandle* string, const void* text, int32_t textLength, int32_t offset, int32_t length, OrNull<LStrHandle*> replaced)
{
    if (!string)
        return kArgErr;
    const Bytes old = BytesOf(*string);
    const bool inside = offset >= 0 && size_t(offset) <= old.size();
    const Bytes gone = inside ? old.substr(offset, std::max(length, 0)) : Bytes();
    const Kept added(BytesIn(text, textLength), old);
    if (replaced)
        if (const MgErr err = LStrFromPtr(replaced, gone.size(), gone.data()))
            return err;
    if (!inside)
        return kNoErr;
    const int32_t size = Bytes(added).size(), tail = old.size() - offset - gone.size(), tailStart = offset + gone.size();
    const int64_t newLength = int64_t(offset) + size + tail;
    const bool grows = newLength > int64_t(old.size());
    if (grows)
        if (const MgErr err = SetLength(string, newLength))
            return err;
    if (*string) {
        MoveBlock((**string)->str + tailStart, (**string)->str + offset + size, tail);
        MoveBlock(Bytes(added).data(), (**string)->str + offset, size);
    }
    return grows || !*string ? kNoErr : SetLength(string, newLength);
}

// Searching

namespace {
struct Replacing {
    Bytes pattern, text;
    bool all, ignoreCase;
    int32_t count = 0;
    int32_t past = -1;  // end of the last replacement in the written text

    size_t Find(Bytes in, size_t from) const
    {
        if (!ignoreCase)
            return in.find(pattern, from);
        const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 'a' - 'A') : c; };
        const auto found = std::search(in.begin() + from, in.end(), pattern.begin(), pattern.end(), [=](char a, char b) { return lower(a) == lower(b); });
        return found == in.end() && !pattern.empty() ? Bytes::npos : found - in.begin();
    }

    // Calls take(piece) for each piece of the new text, in order.
    template <class Take> void Run(Bytes in, Take take)
    {
        size_t next = 0, written = 0;
        const auto give = [&](Bytes piece) { take(piece), written += piece.size(); };
        for (size_t from = 0; from <= in.size() && (all || !count); from = std::max(next, from + pattern.empty())) {
            const size_t found = Find(in, from);
            if (found == Bytes::npos)
                break;
            give(in.substr(next, found - next));
            give(text);
            past = written;
            count++;
            next = from = found + pattern.size();
        }
        give(in.substr(next));
    }
};
}

static MgErr ReplaceFrom(LStrHandle* string, int32_t start, Replacing& replacing)
{
    const Bytes old = BytesOf(*string);
    int64_t length = start;
    Replacing measuring = replacing;
    if (replacing.text.size() > replacing.pattern.size()) {
        measuring.Run(old.substr(start), [&](Bytes piece) { length += piece.size(); });
        if (!measuring.count)
            return kNoErr;
        if (const MgErr err = SetLength(string, length))
            return err;
    } else {
        length = old.size();
    }
    if (!*string)
        return kNoErr;
    // The old text is moved to the end of the block, so that the new text never overwrites what is still to be read.
    char* const first = reinterpret_cast<char*>((**string)->str);
    const size_t left = old.size() - start;
    char *const source = first + length - left, *to = first + start;
    MoveBlock(first + start, source, left);
    replacing.Run(Bytes(source, left), [&](Bytes piece) {
        MoveBlock(piece.data(), to, piece.size());
        to += piece.size();
    });
    return to - first < length ? SetLength(string, to - first) : kNoErr;
}

MgErr SearchReplaceString(LStrHandle* string, const void* pattern, int32_t patternLength, const void* text, int32_t textLength, int32_t start,
                          Bool32 all, Bool32 ignoreCase, OrNull<int32_t*> count, OrNull<int32_t*> past)
{
    int32_t none;
    int32_t &replaced = count ? *count : none, &behind = past ? *past : none;
    replaced = behind = 0;
    if (!string)
        return kArgErr;
    const Bytes old = BytesOf(*string);
    const Kept sought(BytesIn(pattern, patternLength), old), added(BytesIn(text, textLength), old);
    if (Bytes(sought).empty() && (Bytes(added).empty() || start > int64_t(old.size())))
        return kNoErr;
    start = std::clamp<int32_t>(start, 0, old.size());
    Replacing replacing{sought, added, all != 0, ignoreCase != 0};
    const MgErr err = ReplaceFrom(string, start, replacing);
    replaced = replacing.count;
    behind = replacing.count ? start + replacing.past : -1;
    return err;
}
