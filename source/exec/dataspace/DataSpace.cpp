#include "exec/dataspace/DataSpace.h"
#include "components/CodeEvents.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/StrayHandles.h"
#include "exec/interfaces/IDataObjects.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/OwnValues.h"
#include "exec/panel/StatusLock.h"
#include "types/core/TDHooks.h"
#include <algorithm>
#include <optional>

// Calls visit(entry, datum, size) for each datum. Stops at a datum that ends outside the block.
template <class Visit> static void ForEachDatum(DataSpace* dataSpace, Visit visit)
{
    const DSTM* const map = dataSpace->Header()->typeMap;
    const uint32_t count = map ? map->GetSize() : 0;
    for (uint32_t i = 0; i < count; i++) {
        const TypeMapEntry& entry = map->GetTME(i);
        if (!HasDatum(entry))
            continue;
        const int32_t size = entry.GetTD().DataSize(), offset = entry.GetDSOffset();
        if (size > dataSpace->m_block.size - offset)
            return;
        visit(entry, DSData(dataSpace->Header(), offset), size);
    }
}

static void FreeObject(DataSpace* dataSpace)
{
    AlignedBlockFree(&dataSpace->m_block);
    delete dataSpace;
}

static MgErr FillNewDataSpace(DataSpace* dataSpace, OrNull<Gexon*> unit, int32_t size, DSTM* typeMap, uint32_t room)
{
    if (const MgErr err = AlignedBlockAlloc(&dataSpace->m_block, dataSpace->m_alignment, size, room))
        return err;
    DSHeader* const header = dataSpace->m_header = reinterpret_cast<DSHeader*>(dataSpace->m_block.data);
    const MgErr err = DataSpaceInflateDefaults(dataSpace, typeMap);
    header->typeMap = typeMap;
    header->unit = unit;
    header->unitType = unit ? ExecUnits().KQType(unit) : 0;
    header->cloneSource = nullptr;
    header->owner = dataSpace;
    header->tag = kDSHeaderTag;
    return err;
}

DataSpace* DataSpaceCreate(MgErr* err, OrNull<Gexon*> unit, int32_t alignment, int32_t sizeOrDefault, OrNull<DSTM*> typeMapToKeep,
                           uint32_t spareSize)
{
    if (!typeMapToKeep)
        typeMapToKeep = ExecUnits().GetDSTM(unit);
    if (sizeOrDefault < 1 && typeMapToKeep)
        sizeOrDefault = typeMapToKeep->GetDSSize();
    if (!typeMapToKeep || sizeOrDefault < int32_t(sizeof(DSHeader))) {
        *err = kArgErr;
        return nullptr;
    }
    DataSpace* const dataSpace = new (std::nothrow) DataSpace{};
    if (!dataSpace) {
        *err = kMemErr;
        return nullptr;
    }
    AlignedBlockInit(&dataSpace->m_block);
    dataSpace->m_alignment = alignment;
    *err = FillNewDataSpace(dataSpace, unit, sizeOrDefault, typeMapToKeep, spareSize);
    if (!*err)
        return dataSpace;
    DataSpaceDispose(dataSpace);
    return nullptr;
}

void DataSpaceDispose(OrNull<DataSpace*> dataSpace)
{
    if (!dataSpace)
        return;
    if (DSHeader* const header = dataSpace->Header()) {
        Component<IDataObjects>::Get().GMCloseRefnumCopies(dataSpace->m_block.data, size_t(dataSpace->m_block.size));
        DataSpaceDeflateAll(dataSpace);
        ForgetNewDefaults(header);
        header->tag = 0;  // code that still has a pointer to it must not take it for a data space
    }
    FreeObject(dataSpace);
}

MgErr DataSpaceInflateDefaults(DataSpace* dataSpace, const DSTM* typeMap)
{
    return CodeOf([&]() -> MgErr {
        for (uint32_t i = 0; i < typeMap->GetSize(); i++) {
            const TypeMapEntry& entry = typeMap->GetTME(i);
            if (!HasDatum(entry))
                continue;
            if (entry.GetTD().DataSize() > dataSpace->m_block.size - entry.GetDSOffset())
                return kArgErr;
            if (const MgErr err = entry.GetTD().InflateDefData(DSData(dataSpace->Header(), entry.GetDSOffset()), kForNewDatum, kIsClear))
                return err;
        }
        return kNoErr;
    });
}

static void TellOfStrays(OrNull<const Gexon*> unit)
{
    uint8_t name[256];
    ExecUnits().GetKQDebugString(unit, name);
    DBG_REPORT(kDPrintf, "The code of " << DbgFmtPStr(name) << " has overwritten some of its data. Their memory can't be freed");
}

// Releases the data of the data space, and reports stray handles: a unit's code may have been compiled for other
// types than its file names, and then writes numbers where the types have handles.
int32_t DataSpaceDeflateAll(DataSpace* dataSpace)
{
    const StrayHandles strays;
    int32_t sum = 0;
    ForEachDatum(dataSpace, [&](const TypeMapEntry& entry, uint8_t* datum, int32_t size) {
        sum += entry.GetTD().DeflateData(datum, datum + size, 1);
    });
    if (strays.WereMet())
        TellOfStrays(dataSpace->Header()->unit);
    return sum;
}

int32_t DataSpaceShrinkData(DataSpace* dataSpace, bool onlyMarked)
{
    const DSTM* const map = dataSpace->Header()->typeMap;
    const uint32_t mapFlags = map ? map->GetFlags() : 0;
    if (!map || mapFlags & kDSTMKeepsMemory || (onlyMarked && !(mapFlags & kTMEShrinks)))
        return 0;
    int32_t released = 0;
    ForEachDatum(dataSpace, [&](const TypeMapEntry& entry, uint8_t* datum, int32_t size) {
        const uint32_t flags = entry.GetFlags();
        const bool chosen = onlyMarked ? flags & kTMEShrinks && !(flags & (0x3 | kTMEAnyField)) : !(flags & ~kTMEShrinks);
        if (chosen)
            released += entry.GetTD().ShrinkData(datum, datum + size, onlyMarked);
    });
    return released;
}

MgErr DataSpaceAddEntry(DataSpace* dataSpace, const TDR& td, OrNull<uint32_t*> index, uint32_t flags)
{
    return CodeOf([&]() -> MgErr {
        DSTM* const map = dataSpace->Header()->typeMap;
        uint32_t added;
        if (const MgErr err = map->AddEntry(TypeMapEntry(td, flags), &added))
            return err;
        if (index)
            *index = added;
        if (flags & kTMENoStorage)
            return kNoErr;
        if (const MgErr err = DataSpaceGrow(dataSpace))
            return err;
        return td.InflateDefData(DSEntryData(dataSpace, added), kForNewDatum, kIsClear);
    });
}

// Enlarges the block for the type map's data, with room to spare: growing units add entry after entry.
MgErr DataSpaceGrow(DataSpace* dataSpace)
{
    constexpr int32_t kRoom = 2048;
    const int32_t needed = dataSpace->Header()->typeMap->GetDSSize();
    if (needed <= dataSpace->m_block.size)
        return kNoErr;
    const int32_t alignment = dataSpace->m_alignment;
    if (needed > INT32_MAX - std::max(kRoom, alignment))
        return kMemErr;
    int32_t size = (needed + kRoom) & -alignment;
    if (size < needed)
        size = (needed + alignment - 1) & -alignment;
    const MgErr err = AlignedBlockResize(&dataSpace->m_block, size);
    dataSpace->m_header = reinterpret_cast<DSHeader*>(dataSpace->m_block.data);
    return err;
}

// Returns the status record of the panel element that has this entry; null if it belongs to none. `next` is where the
// search begins: the entries mostly have the order of the element table.
static FPDCOStatus* StatusAt(DSHeader* header, const TypeMapEntry& entry, int32_t* next)
{
    if (!header->initialized || !(entry.GetFlags() & kTMEAnyField))
        return nullptr;
    for (int32_t left = header->fpElementCount; left > 0; left--) {
        const FPDCOInfoTableEntry* const element = DSFPElement(header, *next);
        *next = *next + 1 < header->fpElementCount ? *next + 1 : 0;
        if (element && element->statusOffset == entry.GetDSOffset())
            return DSFPStatus(header, element);
    }
    return nullptr;
}

void DataSpaceMemoryUsage(DataSpace* dataSpace, int32_t* handles, int32_t* bytes)
{
    *handles = *bytes = 0;
    if (!gCompleteDataSizeProc)
        return;
    int32_t next = 0;
    ForEachDatum(dataSpace, [&](const TypeMapEntry& entry, uint8_t* datum, int32_t size) {
        std::optional<StatusLock> lock;  // panels may be writing the values
        if (FPDCOStatus* const status = StatusAt(dataSpace->Header(), entry, &next))
            lock.emplace(status);
        int32_t itsHandles = 0, itsBytes = 0;
        gCompleteDataSizeProc(datum, size, entry.GetTD(), &itsHandles, &itsBytes);
        *handles += itsHandles;
        *bytes += itsBytes;
    });
}

bool DSOffsetInBounds(const DataSpace* dataSpace, int32_t offset, int32_t size)
{
    const int32_t end = dataSpace->m_block.size;
    return offset >= int32_t(sizeof(DSHeader)) && offset <= end && size >= 0 && size <= end - offset;
}

bool DSIsLocked(const DataSpace* dataSpace)
{
    const DSHeader* const header = dataSpace->Header();
    if (header->locked)
        return true;
    const JQContext* const context = header->unit ? ExecUnits().GetKQContext(header->unit) : nullptr;
    return context && context->DoNotPatchDSLinks();
}

void* DSEntryData(DataSpace* dataSpace, uint32_t tmi)
{
    const DSTM* const map = dataSpace->Header()->typeMap;
    return map && tmi < map->GetSize() ? DSData(dataSpace->Header(), map->GetDSOffset(tmi)) : nullptr;
}

bool PurgeDSHeaderEvents(const int32_t* event, DataSpace* dataSpace)
{
    const QueuedCodeEvent queued(event);
    if (queued.Named(kNamesDataSpace) != dataSpace && queued.Named(kNamesHeader) != dataSpace->Header())
        return false;
    if (queued.Code() != kUpdateQueueEvent)
        DBG_REPORT(kDPrintf, "PurgeDSHeaderEvents: Got rid of user event " << DbgFmtPtr(reinterpret_cast<void*>(queued.Code())));
    return true;
}
