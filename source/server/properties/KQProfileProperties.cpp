#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "gencode/GeneratedCodeProfiler.h"
#include "server/properties/KQPropertyTable.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/ArrayData.h"
#include <span>

using ResultEntry = GeneratedCodeProfiler::DataSpaceResultTableEntry;

static std::span<ResultEntry> ResultsOf(DSHeader* header)
{
    auto* const entries = header ? static_cast<ResultEntry*>(header->profilerResults) : nullptr;
    return entries ? std::span(entries, size_t(header->profilerResultCount)) : std::span<ResultEntry>();
}

static uint64_t TimeOf(const _HRTime& time, uint32_t mode)
{
    const uint64_t seconds = time.seconds, nanoseconds = time.nanoseconds;
    return mode == kHRTimeNs || mode == kHiResClockNs ? seconds * 1'000'000'000 + nanoseconds : seconds << 32 | nanoseconds;
}

void PutProfileResults(const Gexon& unit, UHandle* results)
{
    struct Result {  // as the type lays it out
        uint64_t count, time;
        uint32_t id, parentId, uid, clumpId;
        LStrHandle name;
    };
    static const GexonData kNoData;
    const GexonData& data = unit.m_profile ? *unit.m_profile : kNoData;
    const TDRArrayBase type(GetGeneratedCodeProfileKQServerResultTD());
    DataSpace* const dataSpace = unit.m_execution.dataBlock;
    const auto entries = ResultsOf(dataSpace ? dataSpace->Header() : nullptr);
    OrThrow(Set1DArraySizeFromTDR(type.GetEltTD(), results, uint32_t(entries.size())));
    for (int32_t i = 0; i < int32_t(entries.size()); i++) {
        const ResultEntry& entry = entries[i];
        if (entry.node >= data.nodes.size())
            DBG_REPORT(kDWarn, "node data index out of range!");
        const GencodeProfileNode node = entry.node < data.nodes.size() ? data.nodes[entry.node] : GencodeProfileNode{};
        auto& result = *reinterpret_cast<Result*>(GetEltPtr(type, *results, &i));
        result.count = entry.count;
        result.time = TimeOf(entry.accumulated, data.settings.mode);
        result.id = node.id, result.parentId = node.parentId, result.uid = node.uid, result.clumpId = node.clumpId;
        ValueCell(&result.name).PutText(std::string_view(node.name));
    }
}

void ResetProfileResults(DSHeader* header)
{
    for (ResultEntry& entry : ResultsOf(header)) {
        entry.start = entry.accumulated = {};
        entry.count = 0;
    }
}
