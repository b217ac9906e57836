#include "exec/dataspace/DSTables.h"
#include "types/core/descriptors/TDUtilities.h"
#include <algorithm>

bool HasRoomFor(const DSTM& map, const DSTableUse& table)
{
    if (table.place <= 0 || uint32_t(table.place) >= map.GetSize() || !map.GetTME(table.place).HasStorage())
        return false;
    return !table.isInOneEntry || (table.size >= 0 && table.size <= map.GetTME(table.place).GetTD().DataSize());
}

// Counts the entries that belong to the unit's nodes. With an index there may be fewer entries than nodes.
static int64_t EntriesOfNodes(DSHeader* header)
{
    const DSInit& init = *DSInitBlock(header);
    const DSTableUse index{"", init.debugIndexPlace, init.debugNodeCount * int64_t(kDebugIndex.recordSize)};
    if (init.debugNodeCount < 2 || !init.debugIndexPlace || !HasRoomFor(*header->typeMap, index))
        return init.debugNodeCount;
    const auto* const entries = DSDatum<const uint32_t>(header, header->typeMap->GetDSOffset(init.debugIndexPlace));
    return int64_t(*std::max_element(entries + 1, entries + init.debugNodeCount)) + 1;
}

std::vector<DSTableUse> TablesOf(DSHeader* header)
{
    const DSInit& init = *DSInitBlock(header);
    const struct { const char* name; bool isUsed; const DSTableKind& kind; } kinds[] = {
        {"the index of the nodes", init.debugIndexPlace != 0 && init.debugNodeCount != 0, kDebugIndex},
        {"the first nodes", true, kStartNodes},
        {"the wires", init.afterProbes != 0, kSignals},
        {"the panel's table", init.fpElementTablePlace >= 0, kPanelElements},
        {"the clumps", true, kClumps},
        {"the charts", init.charts != 0, kCharts},
        {"the node flags", true, kNodeFlags},
        {"list H", init.listHPlace >= 0, kListH},
        {"the calls", true, kCallOffsets},
        {"the profiler's results", init.profilerResultsPlace >= 0, kProfilerResults},
    };
    std::vector<DSTableUse> tables;
    tables.reserve(std::size(kinds) + 3);
    if (init.debugNodeCount)
        tables.push_back({"the nodes", init.debugTablePlace, EntriesOfNodes(header) * kDebugTable.recordSize});
    for (const auto& [name, isUsed, kind] : kinds)
        if (const int64_t count = isUsed ? init.*kind.count : 0)
            tables.push_back({name, init.*kind.place, count * kind.recordSize});
    if (const int64_t words = WordsOfLists(init))
        tables.push_back({"the lists", init.listsPlace, words * 4, false});
    if (init.paramTable > 0)
        tables.push_back({"the call record", init.paramTablePlace, int64_t(sizeof(KQParamTable)) + init.paramCount * int64_t(sizeof(KQParam))});
    return tables;
}

int64_t WordsOfLists(const DSInit& init)
{
    int64_t total = 0;
    for (const int32_t count : {init.countA, init.countB, init.countC, init.countD, init.countE, init.countF})
        total += count;
    return total;
}

static bool HasInitBlock(const DSHeader* header) { return header->typeMap && DSOffsetInBounds(header->owner, sizeof(DSHeader), sizeof(DSInit)); }

static DSRange RangeOf(const DSHeader* header, const DSTableUse& table)
{
    const int32_t begin = header->typeMap->GetDSOffset(uint32_t(table.place));
    return {begin, begin + int32_t(table.size)};
}

DSRange RangeOfCalls(DSHeader* header)
{
    const DSInit* const init = HasInitBlock(header) ? DSInitBlock(header) : nullptr;
    const bool hasCalls = init && init->callOffsetsPlace > 0 && init->callOffsetCount > 0;
    return hasCalls ? RangeOf(header, {"", init->callOffsetsPlace, init->callOffsetCount * int64_t(kCallOffsets.recordSize)}) : DSRange{};
}

// Adds the ranges that belong to a panel element: its status record, its values (which panels and callers change),
// and the pointer through which the code finds the value.
static void AddPartsOf(const FPDCOInfoTableEntry& element, const DSTM& map, std::vector<DSRange>* ranges)
{
    ranges->push_back({element.statusOffset, element.statusOffset + map.GetTME(element.tmi).GetTD().DataSize()});
    for (const int32_t entry : {element.valueTmi, element.opTmi})
        if (entry > 0)
            ranges->push_back({map.GetDSOffset(entry), map.GetDSOffset(entry) + map.GetTME(entry).GetTD().DataSize()});
    if (element.valueSlot > 0)
        ranges->push_back({element.valueSlot, element.valueSlot + int32_t(sizeof(void*))});
    if (element.arrayView)
        ranges->push_back({element.arrayView, element.arrayView + int32_t(sizeof(void*) + element.nDims * sizeof(StridedDimension))});
}

std::vector<DSRange> RangesOfEngine(DSHeader* header)
{
    std::vector<DSRange> ranges{{0, int32_t(sizeof(DSHeader))}};
    if (!HasInitBlock(header))
        return ranges;
    const DSInit& init = *DSInitBlock(header);
    ranges[0].end += int32_t(sizeof(DSInit));
    for (const DSTableUse& table : TablesOf(header))
        if (table.place != init.callOffsetsPlace)
            ranges.push_back(RangeOf(header, table));
    if (init.fpElementTablePlace >= 0)
        for (int32_t i = 0; i < init.fpElementCount; i++)
            AddPartsOf(DSDatum<FPDCOInfoTableEntry>(header, header->typeMap->GetDSOffset(init.fpElementTablePlace))[i], *header->typeMap, &ranges);
    return ranges;
}
