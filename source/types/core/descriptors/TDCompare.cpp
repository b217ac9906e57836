/*
 * Compares two descriptors layer by layer and adds up the differences as bits. CmpTDImp looks at
 * labels and typedefs, then calls itself again with kCmpUnderlyingType to get behind a typedef,
 * and CompareTypes leaves the rest to the virtual functions of the kinds. The result so far
 * travels along, so a kind can take it into account. Sorting is a separate path, which stops at
 * the first property that differs.
 */
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TDTraverse.h"

// The properties of one side that a comparison uses. If it looks behind a typedef, the label of the instance is ignored.
struct Side {
    Side(const TDImp* descriptor, CmpFlags flags)
        : td(descriptor), isTypedef(td->IsTypedef() && !(flags & kCmpNoTypedefs)),
          hasName(td->HasName() && !(isTypedef && (flags & kCmpUnderlyingType)))
    {
    }
    const TDImp* td;
    bool isTypedef;
    bool hasName;
};

static uint32_t CompareLabels(const Side& a, const Side& b)
{
    // The texts are compared only if both sides count a label, so neither attribute is null here.
    const bool same = a.hasName == b.hasName && !(a.hasName && a.td->GetNameAttr()->CmpTD(b.td->GetNameAttr().Get()));
    return same ? 0u : kDiffLabel;
}

static uint32_t ComparableFlags(const TDImp* td, const TDImp* other)
{
    // The ephemeral mark is left out only if both are booleans, so swapping the arguments gives
    // the same mask.
    const uint32_t ignored = td->HasFlag(kTDBoolean) && other->HasFlag(kTDBoolean) ? kTDCheckedIn | kTDEphemeral : kTDCheckedIn;
    return td->Flags() & ~ignored;
}

static uint32_t CompareFlagWords(const Side& a, const Side& b, CmpFlags flags)
{
    const uint32_t changed = a.td->Flags() ^ b.td->Flags();
    const bool differ = ((flags & kCmpFlagWords) &&
                         (ComparableFlags(a.td, b.td) != ComparableFlags(b.td, a.td) ||
                          a.td->GetTypeCode() != b.td->GetTypeCode() || a.hasName != b.hasName)) ||
                        ((flags & kCmpGeneric) && (changed & kTDGeneric)) ||
                        ((flags & kCmpEphemeral) && (changed & kTDEphemeral));
    return differ ? kDiffType : 0u;
}

static uint32_t CompareTypes(const Side& a, const Side& b, CmpFlags flags, CmpResult result)
{
    // The second type may decide first. What it added to `result` is then final, and neither the
    // flag words nor the first type's CmpTD are consulted.
    if (b.td->CmpTDOverride(a.td, flags, result))
        return result;
    result |= CompareFlagWords(a, b, flags);
    return result | a.td->CmpTD(b.td, flags, result);
}

static bool TypedefsDiffer(const Side& a, const Side& b, CmpFlags flags)
{
    // CmpTD runs only if both sides are typedefs, because CmpTDImp does not come here when neither
    // is.
    return a.isTypedef != b.isTypedef || a.td->GetTypedefAttr()->CmpTD(b.td->GetTypedefAttr().Get(), flags);
}

static uint32_t TypedefDifference(CmpFlags flags)
{
    if (flags & kCmpTypedefsAsTypes)
        return kDiffType;
    return flags & kCmpAnyTypedef ? 0u : kDiffSlight;
}

uint32_t CmpTDImp(const TDImp* tdA, const TDImp* tdB, CmpFlags flags)
{
    const Side a(tdA, flags), b(tdB, flags);
    uint32_t result = flags & kCmpLabels ? CompareLabels(a, b) : 0;
    if (flags & kCmpInnerLabels)
        flags |= kCmpLabels;
    // The bit is taken out again, so that it does not reach the elements, whose own typedefs still
    // count.
    if (flags & kCmpUnderlyingType)
        return CompareTypes(a, b, flags & ~kCmpUnderlyingType, result);

    // With kCmpAnyTypedef, two typedefs go straight to CompareTypes. A typedef against a type
    // without one still counts, but TypedefDifference adds 0 for it unless kCmpTypedefsAsTypes is
    // also set.
    const bool typedefsCount = a.isTypedef != b.isTypedef || (a.isTypedef && !(flags & kCmpAnyTypedef));
    if (!typedefsCount)
        return CompareTypes(a, b, flags, result);
    if (TypedefsDiffer(a, b, flags))
        result |= TypedefDifference(flags);
    return result | CmpTDImp(tdA, tdB, flags | kCmpUnderlyingType);
}

// Goes inwards until a cluster has no field or several. A cluster that holds only a cluster with
// one int32 gives the int32; an empty cluster is returned itself.
static const TDImp* ThroughSingleClusters(const TDImp* td)
{
    while (td->IsClust()) {
        const TDImp* only = nullptr;
        int32_t count = 0;
        ForEachElement(td, [&](const TDImp* element) {
            only = element;
            return ++count == 1;
        });
        if (count != 1)
            break;
        td = only;
    }
    return td;
}

uint32_t CmpTDThroughSingleClusters(const TDImp* a, const TDImp* b)
{
    constexpr int32_t kNotIntoArrays = 0x2000000;  // a flag that the array kinds understand
    // Calls the kind directly and not CmpTDImp, so the label and typedef checks, CompareFlagWords
    // and CmpTDOverride are passed over for these two types.
    return ThroughSingleClusters(a)->CmpTD(ThroughSingleClusters(b), kNotIntoArrays, 0);
}

static int32_t CompareNames(const TDNameImpPtr& a, const TDNameImpPtr& b)
{
    // A missing label sorts first: null against a label gives 0 - 1 = -1, and two nulls give 0.
    return a && b ? a->CompareForSorting(b.Get()) : a.IsValid() - b.IsValid();
}

static int32_t CompareTypedefs(const TDTypedefImpPtr& a, const TDTypedefImpPtr& b)
{
    return a && b ? a->CompareForSorting(b.Get()) : a.IsValid() - b.IsValid();
}

int32_t CompareTDImpForSorting(const TDImp* a, const TDImp* b)
{
    // The type codes must come first, because the kind's CompareForSorting at the end relies on
    // equal codes.
    if (const int32_t order = a->GetTypeCode() - b->GetTypeCode())
        return order;
    if (const int32_t order = CompareNames(a->GetNameAttr(), b->GetNameAttr()))
        return order;
    if (const int32_t order = CompareTypedefs(a->GetTypedefAttr(), b->GetTypedefAttr()))
        return order;
    return a->CompareForSorting(b);
}

bool ConversionIsLossless(const TDImp* a, const TDImp* b) { return a->ConversionIsLossless(b); }
