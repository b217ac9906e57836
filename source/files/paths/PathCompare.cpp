#include "files/paths/PathErrors.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/PathItem.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <cstdlib>

int32_t PathRef::CompareStrings(const std::string& a, const std::string& b, PathCaseMode caseMode)
{
    if (!IsExactCaseMode(caseMode))
        return StdStringCompareNoCase(a, b);
    const int order = a.compare(b);
    return (order > 0) - (order < 0);
}

bool PathRef::StringsEqual(const std::string& a, const std::string& b, PathCaseMode caseMode)
{
    return IsExactCaseMode(caseMode) ? a == b : StdStringEqualNoCase(a, b);
}

static PathItemElement* AncestorAtDepth(PathItemElement* item, int32_t depth)
{
    while (PathItemDepth(item) > depth)
        item = item->Parent();
    return item;
}

static bool ItemsEqual(OrNull<const PathItemElement*> a, OrNull<const PathItemElement*> b, PathCaseMode caseMode)
{
    if (IsExactCaseMode(caseMode) || PathItemDepth(a) != PathItemDepth(b))
        return a == b;
    while (a != b) {  // from their first common item on, both paths are equal
        if (!a || !b || !StdStringEqualNoCase(a->Name(), b->Name()))
            return false;
        a = a->Parent();
        b = b->Parent();
    }
    return true;
}

bool PathRef::IsEqual(const PathRef& other, PathCaseMode caseMode) const
{
    return ItemsEqual(m_pathElement, other.m_pathElement, caseMode);
}

bool PathRef::IsWithin(const PathRef& other, PathCaseMode caseMode) const
{
    if (m_pathElement == other.m_pathElement)
        return true;
    if (!m_pathElement || !other.m_pathElement || Depth() <= other.Depth())
        return false;
    return ItemsEqual(AncestorAtDepth(m_pathElement, other.Depth()), other.m_pathElement, caseMode);
}

namespace {
// The elements that two paths have in common, counted from their roots.
struct CommonPart {
    int32_t count = 0;
    PathItemElement* item = nullptr;
    int32_t order = 0;  // of the first difference; negative if a comes first
};
}  // namespace

// Returns kArgErr if the roots differ. Only the root of a path without elements counts as part of every path.
static MgErr FindCommonPart(PathItemElement* a, PathItemElement* b, PathCaseMode caseMode, CommonPart* common)
{
    int32_t depth = std::min(PathItemDepth(a), PathItemDepth(b));
    *common = {depth, PathItemDepth(b) > depth || PathItemDepth(a) == 0 ? a : b};
    if (depth == 0)
        return kNoErr;
    a = AncestorAtDepth(a, depth);
    b = AncestorAtDepth(b, depth);
    // Compare from the last element up to the root, so that the difference nearest to the root decides.
    for (; depth > 0 && a != b; --depth) {
        if (const int32_t order = PathRef::CompareStrings(a->Name(), b->Name(), caseMode))
            *common = {depth - 1, a->Parent(), order};
        a = a->Parent();
        b = b->Parent();
    }
    return a == b ? kNoErr : kArgErr;
}

// Returns the position of a kind when paths of different kinds are sorted.
static int32_t RankOfKind(PathRef::PathType kind)
{
    switch (kind) {
    case PathRef::kUNC: return 0;
    case PathRef::kAbsolute: return 1;
    case PathRef::kRelative: return 2;
    default: return 3;
    }
}

int32_t PathRef::Compare(const PathRef& a, const PathRef& b, PathCaseMode caseMode)
{
    if (a.m_pathElement == b.m_pathElement)
        return 0;
    if (!a.m_pathElement || !b.m_pathElement)
        return -1;
    const PathType kindA = PathKindOfItem(a.m_pathElement), kindB = PathKindOfItem(b.m_pathElement);
    if (kindA != kindB) {
        if (caseMode != kExactCase && caseMode != kIgnoreCaseOrderKinds)
            return -1;
        if (const int32_t difference = RankOfKind(kindA) - RankOfKind(kindB))
            return difference < 0 ? -1 : 1;
    }
    const int32_t depthA = a.Depth(), depthB = b.Depth();
    if (depthA == 0 || depthB == 0)
        return depthA - depthB;
    CommonPart common;
    if (FindCommonPart(a.m_pathElement, b.m_pathElement, caseMode, &common))
        return -1;
    if (common.count == depthA && common.count == depthB)
        return 0;
    return common.count == depthA || common.order < 0 ? -(common.count + 1) : common.count + 1;
}

PathRef::PathRef(const PathRef& a, const PathRef& b, PathCaseMode caseMode)
{
    CommonPart common;
    if (a.m_pathElement && b.m_pathElement && !FindCommonPart(a.m_pathElement, b.m_pathElement, caseMode, &common))
        SetItem(common.item);
}

PathRef PathRef::GetRelativePathFromThisToThat(const PathRef& that, PathCaseMode caseMode) const
{
    static constexpr char kDetail[] = "PathRef GetRelativePathFromThisToThat";
    if (!m_pathElement)
        ThrowPathError(kArgErr, "PathRef GetRelativePathFromThisToThat: this is NotAPath");
    if (!that.m_pathElement)
        ThrowPathError(kArgErr, "PathRef GetRelativePathFromThisToThat: that is NotAPath");
    CommonPart common;
    if (const MgErr err = FindCommonPart(m_pathElement, that.m_pathElement, caseMode, &common))
        ThrowPathError(err, kDetail);
    PathRef relative(kRelative);
    const auto stepDown = [&relative](std::string_view name) {
        if (!relative.m_pathElement || relative.StepDown(name))
            ThrowPathError(kCorruptErr, kDetail);
    };
    const int32_t commonDepth = PathItemDepth(common.item);
    for (int32_t i = commonDepth; i < Depth(); ++i)
        stepDown("");
    const PathItemChain elements(that.m_pathElement);
    for (int32_t i = commonDepth; i < elements.Count(); ++i)
        stepDown(elements[i]->Name());
    return relative;
}

int32_t FPathEqual(OrNull<ConstPath> a, OrNull<ConstPath> b) { return a == b || (a && b && a->IsEqual(*b, kIgnoreCase)); }

int32_t FPathCmp(OrNull<ConstPath> a, OrNull<ConstPath> b)
{
    if (a == b)
        return 0;
    if (!a || !b || PathTypeCode(a) != PathTypeCode(b))
        return -1;
    if (a->Depth() == 0 || b->Depth() == 0)
        return (a->Depth() > 0) - (b->Depth() > 0);
    return std::abs(PathRef::Compare(*a, *b, kIgnoreCase));
}

int32_t FPathCmpLexical(OrNull<ConstPath> a, OrNull<ConstPath> b)
{
    if (a && b)
        return PathRef::Compare(*a, *b, kIgnoreCaseOrderKinds);
    return (a == nullptr) - (b == nullptr);
}

int32_t PathCompareOrdered(OrNull<ConstPath> a, OrNull<ConstPath> b)
{
    if (a && b)
        return PathRef::Compare(*a, *b, kExactCase);
    return (a != nullptr) - (b != nullptr);
}

int32_t PathCompareFromEnd(ConstPath a, ConstPath b)
{
    if (a == b)
        return 0;
    if (!a || !b || PathTypeCode(a) != PathTypeCode(b))
        return -1;
    const PathItemElement *itemA = a->Item(), *itemB = b->Item();
    int32_t equal = 0;
    for (; PathItemDepth(itemA) > 0 && PathItemDepth(itemB) > 0 && itemA->Name() == itemB->Name(); ++equal) {
        itemA = itemA->Parent();
        itemB = itemB->Parent();
    }
    return equal == std::max(a->Depth(), b->Depth()) ? 0 : equal + 1;
}

int32_t FileNameEqual(ConstPStr a, ConstPStr b) { return PStrEqual(a, b); }
