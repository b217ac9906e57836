#include "data/space/DataSpaceOps.h"
#include "components/IGexon.h"
#include "core/memory/MemoryManager.h"
#include "data/DataImports.h"
#include "data/space/FlatSizes.h"
#include "data/space/FlatString.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>

static const TDR& TypeAt(const DSTM* map, int32_t index) { return map->GetTME(index).GetTD(); }

MgErr InflateDefDataDSTM(const DSTM* map, int32_t index, void* datum)
{
    const TDR& type = TypeAt(map, index);
    if (type.DataShapeOne())
        type.DeflateDatum(datum, true);
    return type.InflateDefData(datum, kForNewDatum, kClearsFirst);
}

MgErr InflateDefDataForCINDSTM(const DSTM* map, int32_t index, void* datum) { return TypeAt(map, index).InflateDefData(datum, kKeepsContent, kClearsFirst); }

int32_t DeflateDataDSTM(const DSTM* map, int32_t index, OrNull<void*> start, void* end) { return TypeAt(map, index).DeflateData(start, end, true); }

int32_t DeflateSubDataDSTM(const DSTM* map, int32_t index, OrNull<void*> start, void* end) { return TypeAt(map, index).DeflateData(start,
    end, false); }

MgErr ResetToDefaultDataDSTM(const DSTM* map, int32_t index, OrNull<void*> datum) { return TypeAt(map, index).ResetToDefaultData(datum); }

MgErr CopyDataDSTM(const DSTM* map, int32_t index, OrNull<const void*> source, OrNull<void*> destination, CopyFlags options)
{
    return TypeAt(map, index).CopyData(source, destination, Component<IRunningCode>::Get().GetContextOfRunningClump(), options);
}

MgErr CopyDataTDRPtr(OrNull<const TDR*> type, OrNull<const void*> source, OrNull<void*> destination)
{
    return type ? type->CopyData(source, destination, nullptr, 0) : kFailureErr;
}

// Flattened strings

MgErr FlattenInLStrDSTM(OrNull<LStrHandle*> string, const DSTM* map, int32_t index, OrNull<const void*> datum, uint32_t version,
                        Bool32 removeTypedefs, OrNull<UHandle*> type, Bool32 includeSizes, ByteOrderSelector16 order)
{
    const TDR& datumTD = TypeAt(map, index);
    const MgErr typeErr = type && Component<ITypeStrings>::Get().GetTypeDescForDiagram(datumTD, type, removeTypedefs) ? kXMLUnreadableErr : kNoErr;
    const uint32_t drop = includeSizes ? 0 : BytesOfLeadingSizes(datumTD);
    const MgErr err = FlattenInLStrCore(string, datumTD, datum, version, drop, EndianizerFromSelector(order));
    return err ? err : typeErr;
}

MgErr UnFlattenFromLStrDSTM(OrNull<LStrHandle> string, const DSTM* map, int32_t index, OrNull<void*> datum, FlatDataOptions options,
                            OrNull<Gexon*> caller, Bool32 sizesIncluded, ByteOrderSelector order, OrNull<void*> remaining, Bool32 asView)
{
    return UnFlattenFromLStr(string, TypeAt(map, index), datum, caller ? Component<IGexon>::Get().GetContext(caller) : nullptr,
                             options & kUseOldFlatData ? kOldFlatDataVersion : kFlatDataVersion, sizesIncluded, EndianizerFromSelector(order),
                             remaining, asView);
}

MgErr FlattenJQXMLDSTM(OrNull<LStrHandle*> text, const DSTM* map, int32_t index, OrNull<const void*> datum)
{
    return FlattenJQXML(text, TypeAt(map, index), datum);
}

MgErr UnFlattenJQXMLDSTM(OrNull<LStrHandle> text, const DSTM* map, int32_t index, OrNull<void*> datum, OrNull<const void*> variantTemplate,
                         OrNull<Gexon*> caller)
{
    return UnFlattenJQXML(text, TypeAt(map, index), datum, variantTemplate, caller ? Component<IGexon>::Get().GetContext(caller) : nullptr);
}

// Plain copies

MgErr CopyString(OrNull<LStrHandle> source, OrNull<LStrHandle*> destination)
{
    if (!destination)
        return kArgErr;
    const int32_t length = LHStrLen(source);
    if (!*destination || LHStrLen(*destination) != length)
        if (const MgErr err = DSSetHandleSizeOrNewHandle(destination, kLStrHeader + length))
            return err;
    (**destination)->cnt = length;
    MoveBlock(LHStrBuf(source), (**destination)->str, length);
    return kNoErr;
}

MgErr CopyHandle(OrNull<UHandle> source, OrNull<UHandle*> destination)
{
    if (!destination)
        return kArgErr;
    const uint32_t size = source ? DSGetHandleSize(source) : 0;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(destination, size))
        return err;
    MoveBlock(source ? *source : nullptr, **destination, size);
    return kNoErr;
}

// The bytes of the block that are in use; more than any capacity where the sizes are wrong.
static int64_t UsedBytes(OrNull<UHandle> source, int32_t headerSize, int32_t dimensions, int32_t eltSize)
{
    int32_t overflow = 0;
    const int32_t count = source ? NArrayElts(dimensions, reinterpret_cast<int32_t*>(*source), &overflow) : 0;
    return overflow ? INT64_MAX : headerSize + int64_t(count) * eltSize;
}

MgErr CopyFlatPreallocArray(int32_t capacityInBytes, int32_t headerSize, OrNull<UHandle> source, OrNull<UHandle*> destination, int32_t dimensions,
                            int32_t eltSize, Bool32 allocate)
{
    if (!destination)
        return kArgErr;
    const int64_t size = UsedBytes(source, headerSize, dimensions, eltSize);
    if (size > capacityInBytes)
        return kArgErr;
    if (allocate > 0 && source && !*destination) {
        const int64_t room = std::max(int64_t(eltSize) * capacityInBytes + 4, size);
        *destination = room <= INT32_MAX ? DSNewHandle(room) : nullptr;
        if (!*destination)
            return kMemErr;
    }
    if (!*destination)
        return source ? kArgErr : kNoErr;
    if (source)
        MoveBlock(*source, **destination, size);
    else
        ClearMem(**destination, size);
    return kNoErr;
}
