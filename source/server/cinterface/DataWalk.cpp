#include "server/cinterface/DataWalk.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "types/flat/FlatWalk.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDCluster.h"

static uint8_t* Bytes(void* data) { return static_cast<uint8_t*>(data); }

// -- Elements

static uint8_t* FirstElement(const TDRArrayBase& array, void* data)
{
    return Bytes(data) + array.GetEltTD().AlignDatum(int32_t(array.GetNumDims() * sizeof(int32_t)));
}

void* JQArrayGetNthElt(TypeDesc type, void* data, int32_t index, OrNull<TypeDesc*> element)
{
    const TDRArrayBase array(TypeOf(type));
    if (!array || !data || index < 0)
        return nullptr;
    const TDR& elementType = array.GetEltTD();
    if (element)
        *element = DescOf(elementType);
    return FirstElement(array, data) + size_t(index) * size_t(elementType.DataSize());
}

void* JQClustGetNthElt(TypeDesc type, void* data, int32_t index, OrNull<TypeDesc*> element)
{
    const TDRCluster cluster(TypeOf(type));
    if (!cluster || !data || index < 0 || uint32_t(index) >= cluster.GetNumElts())
        return nullptr;
    if (element)
        *element = DescOf(cluster.GetEltTD(uint32_t(index)));
    return cluster.GetEltDataPtr(uint32_t(index), data);
}

// -- By flat records, which begin with their size and type

constexpr uint32_t kBehindHead = 6;  // offset after the size, the type, and the number of dimensions or elements

static TDP RecordAt(const FlatTD& record, uint32_t offset) { return reinterpret_cast<TDP>(record.Start() + offset); }

void* JQArrayFirstEltTDP(const int16_t** type, void* data, int32_t* size)
{
    if (!type || !data || !size)
        return nullptr;
    const TDRArrayBase array(TypeOf(*type));
    if (!array)
        return nullptr;
    const FlatTD record = SkipTypedefs(FlatTD(*type));
    *type = RecordAt(record, kBehindHead + uint32_t(array.GetNumDims()) * sizeof(int32_t));
    *size = array.GetEltTD().DataSize();
    return FirstElement(array, data);
}

void* JQArrayNextEltTDP(TDP, void* current, int32_t size) { return current ? Bytes(current) + size : nullptr; }

TDP JQClustGetFirstEltTDP(TDP type)
{
    if (!type)
        return nullptr;
    const FlatTD record = SkipTypedefs(FlatTD(type));
    if (record.TypeCode() != kTCCluster && record.TypeCode() != kTCRepeatedBlock)
        DBG_REPORT(kDWarn, "The type of a cluster's first element is asked for, of a type " << record.TypeCode());
    return record.Size() > kBehindHead ? RecordAt(record, kBehindHead) : nullptr;
}

void* JQClustNextEltTDP(TDP* elementInOut, void* current)
{
    if (!elementInOut || !*elementInOut || !current)
        return nullptr;
    const int32_t size = TypeOf(*elementInOut).DataSize();
    *elementInOut = RecordAt(FlatTD(*elementInOut), FlatTD(*elementInOut).Size());
    const auto end = int32_t(reinterpret_cast<uintptr_t>(current)) + size;
    return reinterpret_cast<void*>(uintptr_t(TypeOf(*elementInOut).AlignDatum(end)));
}

static std::nullptr_t ReportOldCall(const char* called, const char* instead)
{
    DBG_REPORT(kDWarn, "Should not be calling " << called << " from new version of C Interface function table. Call " << instead << " instead.");
    return nullptr;
}
void* JQArrayFirstEltTypeDesc(TypeDesc*, void*, int32_t*) { return ReportOldCall("JQArrayFirstEltFn", "JQArrayGetNthEltFn"); }
void* JQArrayNextEltTypeDesc(TypeDesc, void*, int32_t) { return ReportOldCall("JQArrayNextEltFn", "JQArrayGetNthEltFn"); }
TypeDesc JQClustGetFirstEltTypeDesc(TypeDesc) { return ReportOldCall("GetClustFirstEltTDPFn", "JQClustGetNthEltFn"); }
void* JQClustNextEltTypeDesc(TypeDesc*, void*) { return ReportOldCall("ClustNextEltFn", "JQClustGetNthEltFn"); }

// -- Memory

static MgErr ResizeArray(const TDRArrayBase& array, int32_t count, UHandle* data)
{
    constexpr int32_t kKeepsHeader = 1;
    if (!array || !data || count < 0)
        return kArgErr;
    return CodeOf([&] { return SetArraySizeFromTDR(array.GetEltTD(), int32_t(array.GetNumDims()), data, uint32_t(count), kKeepsHeader); });
}
static UHandle AllocateArray(const TDR& type, int32_t count)
{
    UHandle data = nullptr;
    return ResizeArray(TDRArrayBase(type), count, &data) ? nullptr : data;
}
UHandle JQAllocateArrayTypeDesc(TypeDesc array, int32_t count) { return AllocateArray(TypeOf(array), count); }
UHandle JQAllocateArrayTDP(TDP array, int32_t count) { return AllocateArray(TypeOf(array), count); }

MgErr JQResizeArrayTypeDesc(TypeDesc array, int32_t count, UHandle* data)
{
    return ResizeArray(TDRArrayBase(TypeOf(array)), count, data);
}

MgErr JQResizeArrayTDP(TDP array, int32_t count, UHandle* data) { return ResizeArray(TDRArrayBase(TypeOf(array)), count, data); }

static void* AllocateCluster(const TDR& type, OrNull<int32_t*> size)
{
    if (!type.IsClust() || !size)
        return nullptr;
    *size = type.DataSize();
    return DSNewPClr(uint32_t(*size));
}
void* JQAllocateClusterTypeDesc(TypeDesc cluster, int32_t* size) { return AllocateCluster(TypeOf(cluster), size); }
void* JQAllocateClusterTDP(TDP cluster, int32_t* size) { return AllocateCluster(TypeOf(cluster), size); }
void JQDisposeCluster(void* data) { DSDisposePtr(data); }

static MgErr Release(const TDR& type, void* datum)
{
    constexpr int32_t kDisposes = 1;
    if (!type || !datum)
        return kArgErr;
    (void)type.DeflateDatum(datum, kDisposes);  // returns the number of released bytes, not an error
    return kNoErr;
}
MgErr DeflateDataWrapperTypeDesc(TypeDesc type, void* datum) { return Release(TypeOf(type), datum); }
MgErr DeflateDataWrapperTDP(TDP type, void* datum) { return Release(TypeOf(type), datum); }

MgErr CopyDataTypeDesc(TypeDesc type, const void* source, void* destination)
{
    if (!source || !destination)
        return kArgErr;
    return CodeOf([&] { return TypeOf(type).CopyData(source, destination, nullptr, 0); });
}
