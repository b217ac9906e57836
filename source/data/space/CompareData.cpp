/*
 * Orders two data of the same type: the result is negative, zero or positive, and the first
 * difference found decides. CompareDataTDR puts the two options into a Comparison, whose Compare
 * chooses a way by type code and comes back to itself through the helpers for the elements of
 * arrays, the fields of clusters and the data of class instances. Arrays are ordered by their
 * number of elements first, then by their dimension sizes and only then by content.
 */
#include "data/space/CompareData.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/times/Clock.h"
#include "data/DataImports.h"
#include "files/paths/PathFunctions.h"
#include "platform/StackRoom.h"
#include "text/strings/LString.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/OwnedArray.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDNumeric.h"

template <class T> static int32_t Order(const T& a, const T& b) { return a < b ? -1 : b < a; }
template <class T> static const T& Read(const void* datum) { return *static_cast<const T*>(datum); }

namespace {
struct Comparison {
    // flat allows whole blocks to be compared as bytes. That tells whether they differ, but the
    // order of bytes need not be numeric order. crossContext allows class instances from different
    // contexts to be compared by content.
    int32_t crossContext, flat;

    int32_t Compare(const TDR& type, const void* a, const void* b) const;
    int32_t CompareRun(const TDR& element, const void* a, const void* b, int32_t count) const;
    int32_t CompareFields(const TDRCluster& type, const void* a, const void* b) const;
    int32_t CompareArrays(const TDR& type, UHandle a, UHandle b) const;
    int32_t CompareViews(const TDR& type, OrNull<const void*> a, OrNull<const void*> b) const;
    int32_t CompareViewElts(const TDR& element, const StridedData& a, const uint8_t* left, const StridedData& b, const uint8_t* right,
                            int32_t dimension) const;
    int32_t CompareRefnums(const TDR& type, const void* a, const void* b) const;
    int32_t CompareInstances(const void* a, const void* b) const;
    int32_t CompareInstancesHere(const void* a, const void* b) const;
};
}

// Returns whether data of the type can be compared as one block of bytes. Types with filler bytes can't, nor
// can booleans, for which all values but 0 are equal.
static bool IsOneBlock(const TDR& type) { return IsFlatNumericTD(type.GetTDImpPtr().Get()); }

// No two automation variants are equal, not even empty ones.
static int32_t CompareVariants(const TDR& type, int32_t forInequality)
{
    if (!type.IsOleVariant()) {
        DBG_REPORT(kDWarn, "CompareDataTDRExtData: DS how to compare?");
        return 0;
    }
    if (!forInequality)
        DBG_REPORT(kDWarn, "Can only compare for inequality?");
    // The result is 1 in either order of the arguments, so it can't be used for sorting.
    return 1;
}

int32_t Comparison::CompareRun(const TDR& element, const void* a, const void* b, int32_t count) const
{
    const int32_t size = element.DataSize();
    if (flat && IsOneBlock(element))
        return BlockCmp(a, b, count * size);
    const auto *left = static_cast<const uint8_t*>(a), *right = static_cast<const uint8_t*>(b);
    // Elements without data have size 0 and end the loop at once, as there is nothing to compare.
    for (int32_t i = 0; size && i < count; i++, left += size, right += size)
        if (const int32_t order = Compare(element, left, right))
            return order;
    return 0;
}

int32_t Comparison::CompareFields(const TDRCluster& type, const void* a, const void* b) const
{
    if (!type.DataSize())
        return 0;
    // Goes field by field, so filler bytes between fields don't count. Earlier fields weigh more:
    // {1, 9} comes before {2, 0}.
    for (uint32_t i = 0; i < type.GetNumElts(); i++)
        if (const int32_t order = Compare(type.GetEltTD(i), type.GetEltDataPtr(i, a), type.GetEltDataPtr(i, b)))
            return order;
    return 0;
}

int32_t Comparison::CompareArrays(const TDR& type, UHandle a, UHandle b) const
{
    const int32_t dimensions = TDRNumDims(type);
    // A null handle counts as an array without elements and so equals an allocated empty one.
    const auto count = [=](UHandle array) { return array ? NArrayElts(dimensions, reinterpret_cast<int32_t*>(*array), nullptr) : 0; };
    const int32_t elements = count(a);
    // The shorter array comes first whatever it holds: {9} against {1, 2} gives 1 - 2 = -1. Two
    // empty arrays end here, before a null handle would be dereferenced.
    if (const int32_t difference = elements - count(b); difference || !elements)
        return difference;
    // Equal counts can hide different shapes, such as 2 by 3 and 3 by 2.
    if (const int32_t order = BlockCmp(*a, *b, 4 * dimensions))
        return order;
    const TDR element = TDRArrayBase(type).GetEltTD();
    // The elements start behind the sizes, at the next offset that suits their alignment. In a
    // one-dimensional array, elements aligned to 8 bytes start at 8, not at 4.
    const int32_t offset = element.AlignDatum(4 * dimensions);
    return CompareRun(element, *a + offset, *b + offset, elements);
}

int32_t Comparison::CompareViewElts(const TDR& element, const StridedData& a, const uint8_t* left, const StridedData& b,
                                    const uint8_t* right, int32_t dimension) const
{
    if (dimension == a.numDims)
        return Compare(element, left, right);
    int32_t order = 0;
    // The sizes of a serve for both views, as CompareViews has found them equal. The strides may
    // differ, so each side takes its own.
    for (int32_t i = 0; !order && i < a.dims[dimension].size; i++)
        order = CompareViewElts(element, a, left + i * a.dims[dimension].stride, b, right + i * b.dims[dimension].stride, dimension + 1);
    return order;
}

int32_t Comparison::CompareViews(const TDR& type, OrNull<const void*> a, OrNull<const void*> b) const
{
    const TDRArrayBase view(type);
    const StridedData left(*view.Imp(), a), right(*view.Imp(), b);
    const int32_t count = left.data ? left.CountFrom(0) : 0;
    if (const int32_t difference = count - (right.data ? right.CountFrom(0) : 0); difference || !count || !left.HasElementData())
        return difference;
    for (int32_t i = 0; i < left.numDims; i++)
        if (const int32_t order = Order(left.dims[i].size, right.dims[i].size))
            return order;
    return CompareViewElts(view.GetEltTD(), left, left.data, right, right.data, 0);
}

static TDR InContext(const TDR& type, OrNull<const JQContext*> context)
{
    TDW copy = type.CloneOrCheckOut();
    copy.SetContextRecursive(context);
    return copy.CheckIn();
}

// Values can hold others in a chain of any length. Without memory for another stack they count as different.
int32_t Comparison::CompareInstances(const void* a, const void* b) const
{
    // Stays 1 when an error is thrown, because the assignment is then not reached.
    int32_t order = 1;
    (void)CodeOf([&] { order = WithStackLeft([&] { return CompareInstancesHere(a, b); }); });
    return order;
}

int32_t Comparison::CompareInstancesHere(const void* a, const void* b) const
{
    constexpr int32_t kSameClass = kCmpGeneric | kCmpLabels;
    IUDClassData& classes = Component<IUDClassData>::Get();
    const UDClassInstance left = classes.GetInstance(a), right = classes.GetInstance(b);
    if (left.context == right.context)
        return classes.UDClassInstPtr_CompareData(a, b, flat);
    // Decides where the content isn't compared: without crossContext, or when the data types
    // aren't alike.
    const int32_t byClass = Order(left.udClass, right.udClass);
    if (!crossContext)
        return byClass;
    if (const int32_t order = left.name.CompareExact(right.name))
        return order;
    // The right type is first put into the left one's context, so that the context alone doesn't
    // make them differ. Only if they are alike may left.dataType describe the data of both.
    const bool alike = !(left.dataType.CmpTD(InContext(right.dataType, left.context), kSameClass) & kDiffLabel);
    return alike ? Compare(left.dataType, left.data, right.data) : byClass;
}

int32_t Comparison::CompareRefnums(const TDR& type, const void* a, const void* b) const
{
    if (type.IsUDClassInst())
        return CompareInstances(a, b);
    const int32_t size = type.DataSize();
    if (flat)
        return BlockCmp(a, b, size);
    // Compared as unsigned numbers, so a set top bit makes a refnum large, not negative.
    if (size == 8)
        return Order(Read<uint64_t>(a), Read<uint64_t>(b));
    if (size == 4)
        return Order(Read<uint32_t>(a), Read<uint32_t>(b));
    DBG_REPORT(kDWarn, "Unsupported refnum size in CompareDataTDR.");
    return 0;
}

static int32_t CompareSubStrings(const SString& a, const SString& b) { return PtrLenStrCmp(a.text, a.length, b.text, b.length); }

int32_t Comparison::Compare(const TDR& type, const void* a, const void* b) const
{
    const TDTypeCode code = type.GetTypeCode();
    switch (code) {
    case kTCVoid:
    case kTCVoidBlock:
        return 0;
    case kTCBooleanU16:
        // Testing against 0 first makes 1 and 255 equal, while subtracting the values themselves
        // would give a difference.
        return (Read<uint16_t>(a) != 0) - (Read<uint16_t>(b) != 0);
    case kTCBoolean:
        return (Read<uint8_t>(a) != 0) - (Read<uint8_t>(b) != 0);
    case kTCString:
    case kTCPict:
    case kTCTag:
        return LHStrCmp(Read<LStrHandle>(a), Read<LStrHandle>(b));
    case kTCSubString:
        return CompareSubStrings(Read<SString>(a), Read<SString>(b));
    case kTCPath:
        return FPathCmpLexical(Read<Path>(a), Read<Path>(b));
    case kTCArray:
        return CompareArrays(type, Read<UHandle>(a), Read<UHandle>(b));
    case kTCSubArray:
        return CompareViews(type, a, b);
    case kTCArrayInterface:
        // The temporary OwnedArray objects live until the end of the full expression, so they
        // outlast the comparison.
        return CompareArrays(type, *OwnedArray(Read<IUnknown*>(a)).GetSlot(), *OwnedArray(Read<IUnknown*>(b)).GetSlot());
    case kTCCluster:
        return flat && IsOneBlock(type) ? BlockCmp(a, b, type.DataSize()) : CompareFields(TDRCluster(type), a, b);
    case kTCJqVariant:
        return JqVariantCompareWithOptions(Read<JqVariant*>(a), Read<JqVariant*>(b), crossContext, flat);
    case kTCMeasureData:
        // Timestamps are compared as one value. Other measurement data is compared again as its
        // element type, at the same address.
        return type.IsTimestamp() ? Order(Read<ATime128>(a), Read<ATime128>(b)) : Compare(TDRMeasureData(type).GetMDTElement(), a, b);
    // These are compared as bytes even without flat.
    case kTCBlock:
    case kTCTypeBlock:
    case kTCAlignedBlock:
        return BlockCmp(a, b, type.DataSize());
    case kTCRepeatedBlock:
        return CompareRun(TDRRepeatedBlock(type).GetEltTD(), a, b, TDRRepeatedBlock(type).GetRepeatCount());
    case kTCRefnum:
        return CompareRefnums(type, a, b);
    case kTCExtData:
        return CompareVariants(type, flat);
    default: break;
    }
    // flat isn't passed on here, so a single number is compared the same way with and without it.
    if (type.IsNumeric())
        return TDRNumeric(type).CompareData(a, b);
    DBG_REPORT(kDWarn, "CompareData: tc=" << DbgFmtHex(code, "0x%04x") << "?");
    return 0;
}

// Only the sign of the result has a meaning: arrays of 5 and 2 elements give 3.
int32_t CompareDataTDR(const TDR& type, const void* a, const void* b, Bool32 crossContext, Bool32 flat)
{
    return Comparison{crossContext, flat}.Compare(type, a, b);
}
