/*
 * Walks through a datum as its type describes it, calls a visitor for the data found, and counts
 * the blocks of memory on the way. Visit chooses by type: containers lead back to it through
 * VisitFields, VisitRun, VisitArray and VisitInstance, and every step is bounded by the end of the
 * memory that holds the data. CompleteDataSize uses this walk with a visitor that adds up handles
 * and bytes in a DSStats passed as the context. The test for default values doesn't use the walk;
 * it recurses by itself, so that it can stop at the first part that differs.
 */
#include "data/space/DataStats.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/DataImports.h"
#include "data/waveforms/MeasureClasses.h"
#include "files/paths/PathFunctions.h"
#include "platform/StackRoom.h"
#include "text/strings/LString.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/OwnedArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/refnums/RefnumServices.h"
#include <algorithm>

// Reads the memory as a T without any check, so the type must have been tested before.
template <class T> static T& As(void* datum) { return *static_cast<T*>(datum); }
template <class T> static const T& As(const void* datum) { return *static_cast<const T*>(datum); }

// Walking through a datum

namespace {
// Holds what stays the same during one walk. The methods change nothing in it: the number of
// handles travels back through their results, and whatever the visitor gathers goes to `context`.
struct Walk {
    DataVisitProc visit;
    // If set, a block's contents are visited before the block, and the walk doesn't touch the
    // block after its own visit.
    bool postOrder;
    void* context;

    int32_t Visit(const TDR& type, uint8_t* start, uint8_t* end) const;
    int32_t VisitFields(const TDRCluster& type, OrNull<uint8_t*> start, uint8_t* end) const;
    int32_t VisitRun(const TDR& element, uint8_t* start, uint8_t* end, uint32_t count) const;
    int32_t VisitArray(const TDR& type, UHandle* slot) const;
    int32_t VisitInstance(const TDR& type, uint8_t* datum) const;

    // Visits one block of memory. inside() visits the data that it contains, and returns the number
    // of their handles.
    template <class Inside> int32_t VisitBlock(const TDR& type, void* datum, Inside inside) const
    {
        if (!postOrder)
            visit(context, datum, type);
        // The 1 stands for the block itself. An array of three strings that aren't null gives 1 +
        // 3 = 4; if one of them is null, it gives 3.
        const int32_t handles = 1 + inside();
        if (postOrder)
            visit(context, datum, type);
        return handles;
    }
};
}

int32_t Walk::VisitFields(const TDRCluster& type, OrNull<uint8_t*> start, uint8_t* end) const
{
    int32_t handles = 0;
    for (uint32_t i = 0; i < type.GetNumElts(); i++) {
        auto* const field = static_cast<uint8_t*>(type.GetEltDataPtr(i, start));
        // The end is clipped for each field, so a field that starts at or behind `end` is skipped
        // by the first test in Visit.
        handles += Visit(type.GetEltTD(i), field, std::min(end, field + type.GetEltTD(i).DataSize()));
    }
    return handles;
}

int32_t Walk::VisitRun(const TDR& element, uint8_t* start, uint8_t* end, uint32_t count) const
{
    const int32_t size = element.DataSize();
    int32_t handles = 0;
    // With elements of 8 bytes, 20 bytes of memory and a count of 5, the run stops after the
    // elements at 0, 8 and 16. So a count that is too large doesn't lead beyond the block.
    // Elements of size 0 are left out, since `start` would never advance.
    for (; size && count && start < end; count--, start += size)
        handles += Visit(element, start, std::min(end, start + size));
    return handles;
}

int32_t Walk::VisitArray(const TDR& type, UHandle* slot) const
{
    // The handle is read before the visitor runs. If a visitor called before the contents replaced
    // the handle in the slot, the walk would go on with the old one.
    const UHandle array = *slot;
    if (!array)
        return 0;
    return VisitBlock(type, slot, [&] {
        const TDR element = TDRArrayBase(type).GetEltTD();
        const int32_t dimensions = TDRNumDims(type);
        int32_t overflow = 0;
        // Elements without handles get a count of 0 and aren't visited one by one; for the
        // statistics, the size of the block already includes them.
        const int32_t count = element.DataShapeOne() ? NArrayElts(dimensions, reinterpret_cast<int32_t*>(*array), &overflow) : 0;
        if (overflow)
            DBG_REPORT(kDWarn, "DSVisitProc : allocated array too large");
        // The elements follow one length word of 4 bytes per dimension, rounded up to their
        // alignment: with one dimension and an alignment of 8, they start at byte 8.
        return VisitRun(element, *array + element.AlignDatum(4 * dimensions), *array + DSGetHandleSize(array), count);
    });
}

static bool IsDefaultInstance(const TDR& type, const void* datum)
{
    return Component<IUDClassData>::Get().IsDefaultDefaultForTDRUDClassInst(type, datum);
}

int32_t Walk::VisitInstance(const TDR& type, uint8_t* datum) const
{
    return VisitBlock(type, datum, [&] {
        if (IsDefaultInstance(type, datum))
            return 0;
        const UDClassInstance instance = Component<IUDClassData>::Get().GetInstance(datum);
        auto* const data = static_cast<uint8_t*>(instance.data);
        // Classes can be nested deeply, so the recursion asks for stack first. If that fails,
        // `handles` remains 0 and the instance still counts as one.
        int32_t handles = 0;  // if there is no memory for another stack, the data inside aren't visited
        (void)CodeOf([&] { handles = WithStackLeft([&] { return Visit(instance.dataType, data, data + instance.dataType.DataSize()); }); });
        return handles;
    });
}

// Clusters, measure data and repeated blocks have no block of their own, so the visitor gets their
// parts and not the containers. As a consequence, padding between fields doesn't appear in the
// statistics.
int32_t Walk::Visit(const TDR& type, uint8_t* start, uint8_t* end) const
{
    if (start >= end)
        return 0;
    if (type.IsClust())
        return VisitFields(TDRCluster(type), start, end);
    if (type.IsMDT())
        return VisitFields(TDRMeasureData(type).GetMDTElement(), start, end);
    if (type.IsRepeatedBlock())
        return VisitRun(TDRRepeatedBlock(type).GetEltTD(), start, end, TDRRepeatedBlock(type).GetRepeatCount());
    // Stands before the tests for arrays and blocks, so this data is neither visited nor counted,
    // whatever those tests would say.
    if (type.IsSubType())
        return 0;
    // The datum is an interface pointer here. The visitor gets the slot inside the owner and an
    // ordinary array type, so it needs no special case.
    if (type.IsArrayInterface())
        return VisitArray(TDRArray(TDRArrayBase(type)), OwnedArray(As<IUnknown*>(start)).GetSlot());
    if (type.IsArray())
        return VisitArray(type, &As<UHandle>(start));
    if (type.IsUDClassInst())
        return VisitInstance(type, start);
    if (type.IsFunction() || type.IsPolyKQ()) {
        DBG_REPORT(kDWarn, "DSVisitProc : what?");
        return 0;
    }
    const bool isBlock = type.DataShapeOne();
    // A null handle has no block: it is neither passed to the visitor nor counted.
    if (isBlock && !As<void*>(start))
        return 0;
    visit(context, start, type);
    // Becomes 1 for a block and 0 for flat data, which is visited but adds no handle.
    return isBlock;
}

int32_t DSVisitProc(DataVisitProc visit, bool postOrder, OrNull<void*> argument, const TDR& type, void* start, void* end)
{
    return Walk{visit, postOrder, argument}.Visit(type, static_cast<uint8_t*>(start), static_cast<uint8_t*>(end));
}

// Statistics

namespace {
struct DSStats {
    int32_t handles = 0, bytes = 0;
};
}

static DSStats StatsOf(const TDR& type, void* datum)
{
    // The walk doesn't enter variants, so the variant must report everything inside it here.
    if (type.IsJqVariant()) {
        DSStats stats;
        JqVariantGetCompleteDataSize(As<JqVariant*>(datum), &stats.handles, &stats.bytes);
        return stats;
    }
    constexpr int32_t kInstanceHead = 8;
    if (type.IsUDClassInst())
        return IsDefaultInstance(type, datum) ? DSStats{0, type.DataSize()} : DSStats{1, type.DataSize() + kInstanceHead};
    if (type.IsPath())
        return {1, sizeof(PathRef)};  // the names of the folders aren't counted, because all paths share them
    // Counts the block but not the pointer to it. An array of ten 4-byte numbers in a block of 44
    // bytes gives one handle and 44 bytes.
    if (type.DataShapeOne())
        return {1, int32_t(DSGetHandleSize(As<void*>(datum)))};
    return {0, type.DataSize()};
}

static void CalcDSStats(void* stats, void* datum, const TDR& type)
{
    const DSStats own = StatsOf(type, datum);
    static_cast<DSStats*>(stats)->handles += own.handles;
    static_cast<DSStats*>(stats)->bytes += own.bytes;
}

// A cluster of a 4-byte number and the string "abc" in a block of 7 bytes gives one handle and 4 +
// 7 = 11 bytes. For a null datum both outputs are 0.
void CompleteDataSize(const void* datum, int32_t size, const TDR& type, OrNull<int32_t*> handles, OrNull<int32_t*> bytes)
{
    if (!handles && !bytes)
        return;
    DSStats stats;
    // Removing const is acceptable only because CalcDSStats doesn't write to the data.
    auto* const start = static_cast<uint8_t*>(const_cast<void*>(datum));
    if (start)
        DSVisitProc(CalcDSStats, false, &stats, type, start, start + size);
    else
        DBG_REPORT(kDPrintf, "CalcDSStats: p = NULL!");
    if (handles)
        *handles = stats.handles;
    if (bytes)
        *bytes = stats.bytes;
}

// Default values

static bool HasNoElements(const TDR& type, OrNull<UHandle> array)
{
    const auto* const sizes = array ? reinterpret_cast<const int32_t*>(*array) : kNoSizes;
    // Every size must be 0. An array of 0 by 5 has no elements either, but it differs from the
    // default value. For a null array, kNoSizes must have an entry for each dimension.
    return std::all_of(sizes, sizes + TDRNumDims(type), [](int32_t size) { return size == 0; });
}

static bool IsDefaultRefnum(const TDR& type, const void* datum)
{
    if (type.IsUDClassInst())
        return IsDefaultInstance(type, datum);
    // Without a reference manager no name can be looked up, and the refnum counts as default.
    if (type.IsRefnumTag())
        return !gReferenceManagerForTDCore || !gReferenceManagerForTDCore->ResourceObjNameLength(datum);
    return !type.IsDataLogRef() || !As<uint32_t>(datum);  // other refnums are only valid during the run
}

static bool AreDefaultFields(const TDRCluster& type, const void* datum)
{
    for (uint32_t i = 0; i < type.GetNumElts(); i++)
        if (!IsDefaultDefaultValue(type.GetEltTD(i), type.GetEltDataPtr(i, datum)))
            return false;
    return true;
}

static bool AreDefaultElts(const TDRRepeatedBlock& type, const void* datum)
{
    const TDR element = type.GetEltTD();
    for (uint32_t i = 0; i < type.GetRepeatCount(); i++)
        if (!IsDefaultDefaultValue(element, static_cast<const uint8_t*>(datum) + i * element.DataSize()))
            return false;
    return true;
}

int32_t IsDefaultDefaultValue(const TDR& type, OrNull<const void*> datum)
{
    switch (type.GetTypeCode()) {
    case kTCJqVariant:
        return JqVariantIsEmpty(As<JqVariant*>(datum)) != 0;
    case kTCString:
    case kTCPict:
    case kTCTag:
        // The length decides, so a null handle and a block with a length of 0 are equal here.
        return !LHStrLen(As<LStrHandle>(datum));
    case kTCPath:
        // An empty path that isn't absolute is not the default value.
        return !As<Path>(datum) || (FIsEmptyPath(As<Path>(datum)) && FIsAPathOfType(As<Path>(datum), kAbsPathCode));
    case kTCArray:
        return HasNoElements(type, As<UHandle>(datum));
    case kTCArrayInterface:
        return !datum || HasNoElements(type, *OwnedArray(As<IUnknown*>(datum)).GetSlot());
    case kTCCluster:
        return AreDefaultFields(TDRCluster(type), datum);
    case kTCRepeatedBlock:
        return AreDefaultElts(TDRRepeatedBlock(type), datum);
    case kTCMeasureData:
        return GetMDTClass(TDRMeasureData(type).GetFlavor())->IsDefaultMeasureData(datum);
    case kTCRefnum:
        return IsDefaultRefnum(type, datum);
    case kTCExtData:
        if (type.IsOleVariant())
            return 0;
        DBG_REPORT(kDWarn, "IsDefaultDefaultValue is not valid for IUnknown or IDispatch");
        return 1;
    case kTCFunction:
    case kTCPolyKQ:
        DBG_REPORT(kDWarn, "IsDefaultDefaultValue?");
        return 1;
    default: break;
    }
    const auto* const bytes = static_cast<const uint8_t*>(datum);
    // Compares bytes and not values: a floating-point -0.0 has its sign bit set and therefore
    // isn't the default.
    return std::all_of(bytes, bytes + type.DataSize(), [](uint8_t byte) { return byte == 0; });
}
