// Makes new data spaces with the data of another data space, or of a unit's file. Both ways follow the type map: its
// flags say which data are saved with a unit, either a whole datum or single fields of a terminal's record.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "config/Settings.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/FirstInit.h"
#include "context/KQTypes.h"
#include "exec/interfaces/IExecKQ.h"
#include "text/streams/InputBuf.h"
#include "types/core/variants/JQDataReader.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include <algorithm>

namespace {

constexpr uint32_t kLastOldFieldVersion = 0x10002133;  // up to this version the operate data were field 2
constexpr uint32_t kPresentVersion = 0x10008000;

bool IsWhole(const TypeMapEntry& entry) { return entry.GetFlags() & kTMEWhole; }

bool TakesField(uint32_t flags, uint32_t field, uint32_t version)
{
    const uint32_t operateField = version > kLastOldFieldVersion ? 1 : 2;
    return flags & kTMEChartHistory || (flags & kTMEOperateData && field == operateField) ||
           (flags & kTMEField3 && field == 3) || (flags & kTMEField2 && field == 2);
}

// Calls use(td, offset in the datum) for each chosen field of a cluster, until a call fails.
template <class Use> MgErr ForEachChosenField(const TypeMapEntry& entry, uint32_t version, Use use)
{
    const TDRCluster cluster(entry.GetTD());
    const uint32_t fields = std::min(cluster.GetNumElts(), 4u);
    for (uint32_t field = 1; field < fields; field++) {
        if (!TakesField(entry.GetFlags(), field, version))
            continue;
        if (const MgErr err = use(cluster.GetEltTD(field), cluster.GetEltOffset(field)))
            return err;
    }
    return kNoErr;
}

// -- Clones

class DataCloner {
public:
    DataCloner(DataSpace* source, DataSpace* clone, Gexon* unit)
        : m_source(source->Header()), m_clone(clone->Header()), m_context(ExecUnits().GetKQContext(unit))
    {
        if (DSUnitKind(m_source) != kPxCallerKQ && DSOffsetInBounds(source, sizeof(DSHeader), sizeof(DSInit)))
            m_callOffsets = DSInitBlock(m_source)->callOffsetsPlace;
    }

    MgErr CopyAll() const;

private:
    MgErr CopyEntry(int32_t index, const TypeMapEntry& entry) const;
    MgErr CopyModified(const TypeMapEntry& entry, const uint8_t* from, uint8_t* to, uint32_t clearedWords) const;

    DSHeader* m_source;
    DSHeader* m_clone;
    const JQContext* m_context;
    int32_t m_callOffsets = -1;  // type-map entry for the data spaces of the calls, which belong to the source alone
};

MgErr DataCloner::CopyAll() const
{
    const DSTM& from = *m_source->typeMap;
    const DSTM& to = *m_clone->typeMap;
    if (from.GetSize() != to.GetSize() || from.GetDSSize() != to.GetDSSize())
        return kArgErr;
    for (uint32_t i = 0; i < from.GetSize(); i++)
        if (HasDatum(from.GetTME(i)))
            if (const MgErr err = CopyEntry(i, from.GetTME(i)))
                return err;
    return kNoErr;
}

MgErr DataCloner::CopyEntry(int32_t index, const TypeMapEntry& entry) const
{
    const uint8_t* const from = DSData(m_source, entry.GetDSOffset());
    uint8_t* const to = DSData(m_clone, entry.GetDSOffset());
    if (!IsWhole(entry))
        return ForEachChosenField(entry, kPresentVersion, [&](const TDR& td, int32_t offset) {
            return td.CopyData(from + offset, to + offset, m_context, 0);
        });

    if (index == m_callOffsets && entry.GetTD().IsRepeatedBlock())
        return CopyModified(entry, from, to, TDRRepeatedBlock(entry.GetTD()).GetRepeatCount() / 2);
    if (entry.GetFlags() & kTMEEventStructure) {
        const int32_t size = entry.GetTD().DataSize();
        if (size >= 4)
            return CopyModified(entry, from, to, 1);
        DBG_REPORT(kDWarn, "EventStruct DS entry not the right size, " << size);
    }
    return entry.GetTD().CopyData(from, to, m_context, 0);
}

// Copies a datum in which every other word, beginning with the first, belongs to the source alone.
MgErr DataCloner::CopyModified(const TypeMapEntry& entry, const uint8_t* from, uint8_t* to, uint32_t clearedWords) const
{
    const uint32_t size = entry.GetTD().DataSize();
    std::vector<uint32_t> copy((size + 3) / 4);
    std::copy_n(from, size, reinterpret_cast<uint8_t*>(copy.data()));
    for (uint32_t i = 0; i < clearedWords && 2 * i < copy.size(); i++)
        copy[2 * i] = 0;
    return entry.GetTD().CopyData(copy.data(), to, m_context, 0);
}

// -- Saved data

MgErr ReadEntry(JQDataReader* reader, const TypeMapEntry& entry, uint8_t* datum, uint32_t version)
{
    MgErr err = kNoErr;
    if (IsWhole(entry)) {
        entry.GetTD().ReadData(reader, datum, 1, &err);
        return err;
    }
    bool skip = entry.GetFlags() & kTMESkipsFirstField;
    return ForEachChosenField(entry, version, [&](const TDR& td, int32_t offset) {
        if (!std::exchange(skip, false))
            td.ReadData(reader, datum + offset, 1, &err);
        return err;
    });
}

MgErr ReadAll(DataSpace* dataSpace, OrNull<const void*> buffer, uint32_t length, JQDataOptions* options, uint32_t version)
{
    const DSTM& map = *dataSpace->Header()->typeMap;
    MemInputBuf input(buffer, length);
    JQDataReader reader(options, &input, GetNonSwappingEndianizer(), 0);
    for (uint32_t i = 0; i < map.GetSize(); i++) {
        const TypeMapEntry& entry = map.GetTME(i);
        if (!HasDatum(entry) || entry.GetFlags() & kTMENotSaved)
            continue;
        if (const MgErr err = ReadEntry(&reader, entry, DSData(dataSpace->Header(), entry.GetDSOffset()), version))
            return err;
    }
    return reader.GetError();
}

bool IsKeptAsSource(Gexon* unit) { return GetSetting("sourceOnlyEnabled") && ExecUnits().GetFlags6(unit) & kKQKeptAsSource; }

// Returns the new data space if `fill` succeeds; otherwise disposes of it and returns null.
template <class Fill> DataSpace* FilledOrNull(MgErr* err, OrNull<DataSpace*> dataSpace, Fill fill)
{
    if (dataSpace)
        *err = CodeOf(fill);
    if (!*err)
        return dataSpace;
    DataSpaceDispose(dataSpace);
    return nullptr;
}

}  // namespace

DataSpace* DataSpaceClone(MgErr* err, Gexon* unit, DataSpace* source)
{
    DataSpace* const clone = DataSpaceCreate(err, unit, source->m_alignment);
    if (clone)
        clone->m_linkerFlag = source->m_linkerFlag;
    return FilledOrNull(err, clone, [&] { return DataCloner(source, clone, unit).CopyAll(); });
}

DataSpace* DataSpaceCreateFromFlatData(MgErr* err, Gexon* unit, int32_t alignment, OrNull<const void*> buffer, uint32_t size,
                                       JQDataOptions* readerOptions)
{
    const bool source = IsKeptAsSource(unit);
    const uint32_t version = source ? ExecUnits().GetSrcAPIVersion(unit) : ExecUnits().GetObjAPIVersion(unit);
    DataSpace* const dataSpace = DataSpaceCreate(err, unit, alignment, 0, source ? ExecUnits().GetDSTMSrc(unit) : nullptr, kRoomForFirstInit);
    return FilledOrNull(err, dataSpace, [&] { return ReadAll(dataSpace, buffer, size, readerOptions, version); });
}
