#include "text/strings/CPStr.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/StringUtils.h"
#include <algorithm>

static ConstPStr NextPStr(ConstPStr p) { return p + p[0] + 1; }

// Returns the offset of a string from the start of the list.
static int32_t OffsetOf(const CPStr* list, int32_t index)
{
    ConstPStr p = list->strings;
    while (index-- > 0)
        p = NextPStr(p);
    return int32_t(p - reinterpret_cast<const uint8_t*>(list));
}

int32_t CPStrSize(const CPStr* list) { return OffsetOf(list, list->count); }

int32_t CPStrCmp(const CPStr* a, const CPStr* b)
{
    ConstPStr left = a->strings, right = b->strings;
    for (int32_t i = std::min(a->count, b->count); i > 0; i--, left = NextPStr(left), right = NextPStr(right))
        if (int32_t difference = PStrCmp(left, right))
            return difference;
    return a->count - b->count;
}

bool CPStrEqual(const CPStr* a, const CPStr* b) { return a->count == b->count && CPStrCmp(a, b) == 0; }

static bool IsNull(OrNull<CPStrHandle> h) { return !h || !*h; }

// Reports a missing argument. This is fatal, because only the engine's own code can cause it.
static bool Refuse(bool missing, const char* operation)
{
    if (missing)
        DBG_REPORT(kDAbort, operation << " lacks an argument");
    return missing;
}

ConstPStr CPStrIndex(CPStrHandle h, int32_t index)
{
    static const uint8_t kEmpty[] = {0};
    if (Refuse(IsNull(h), "CPStrIndex") || (*h)->count < 1)
        return kEmpty;
    return reinterpret_cast<ConstPStr>(*h) + OffsetOf(*h, std::clamp(index, 0, (*h)->count - 1));
}

std::vector<std::string> CPStrTexts(OrNull<CPStrHandle> h)
{
    std::vector<std::string> texts;
    for (int32_t i = 0; h && i < (*h)->count; i++)
        texts.push_back(StdStringFromPStr(CPStrIndex(h, i)));
    return texts;
}

// Replaces `oldSize` bytes by the new string, or removes them. The caller must update the count of strings.
static MgErr Splice(CPStrHandle h, int32_t offset, int32_t oldSize, OrNull<ConstPStr> p, bool exact)
{
    int32_t newSize = p ? p[0] + 1 : 0;
    int32_t listSize = CPStrSize(*h);
    uint32_t wanted = uint32_t(listSize - oldSize + newSize);
    if (newSize > oldSize && (exact || wanted > DSGetHandleSize(h)))
        if (MgErr err = DSSetHandleSize(h, wanted))
            return err;
    uint8_t* gap = reinterpret_cast<uint8_t*>(*h) + offset;
    MoveBlock(gap + oldSize, gap + newSize, uint32_t(listSize - offset - oldSize));
    if (p)
        PStrCpy(gap, p);
    if (newSize < oldSize)
        (void)DSSetHandleSize(h, wanted);  // if this fails, the list only keeps unused memory at its end
    return kNoErr;
}

MgErr CPStrInsertEfficient(CPStrHandle h, ConstPStr p, ListPosition index, Bool32 exact)
{
    if (IsNull(h) || !p) {
        DBG_REPORT(kDWarn, "Bad inputs to CPStrInsertEfficient");
        return kFailureErr;
    }
    uint8_t own[256];  // a copy, because `p` may be a string of this list, which is about to move
    int32_t offset = OffsetOf(*h, std::clamp(index, 0, std::max((*h)->count, 0)));
    if (MgErr err = Splice(h, offset, 0, PStrCpy(own, p), exact != 0))
        return err;
    (*h)->count++;
    return kNoErr;
}

MgErr CPStrInsert(CPStrHandle h, ConstPStr p, ListPosition index) { return CPStrInsertEfficient(h, p, index, 1); }

static MgErr ReplaceItem(CPStrHandle h, int32_t index, OrNull<ConstPStr> p)
{
    if ((*h)->count < 1)
        return kArgErr;
    int32_t offset = OffsetOf(*h, std::clamp(index, 0, (*h)->count - 1));
    return Splice(h, offset, reinterpret_cast<ConstPStr>(*h)[offset] + 1, p, true);
}

MgErr CPStrRemove(CPStrHandle h, int32_t index)
{
    if (Refuse(IsNull(h), "CPStrRemove"))
        return kArgErr;
    MgErr err = ReplaceItem(h, index, nullptr);
    if (!err)
        (*h)->count--;
    return err;
}

MgErr CPStrReplace(CPStrHandle h, ConstPStr p, int32_t index)
{
    if (Refuse(IsNull(h) || !p, "CPStrReplace"))
        return kArgErr;
    uint8_t own[256];
    return ReplaceItem(h, index, PStrCpy(own, p));
}

MgErr CPStrClear(CPStrHandle h)
{
    if (IsNull(h))
        return kArgErr;
    MgErr err = DSSetHandleSize(h, sizeof(int32_t));
    if (!err)
        (*h)->count = 0;
    return err;
}

int32_t CPStrSearch(CPStrHandle h, const void* key, CPStrMatchProc match)
{
    if (Refuse(IsNull(h) || !key, "CPStrSearch"))
        return -1;
    ConstPStr p = (*h)->strings;
    for (int32_t i = 0; i < (*h)->count; i++, p = NextPStr(p))
        if (match(key, p) == 0)
            return i;
    return -1;
}
