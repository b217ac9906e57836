// The tables that the engine keeps in a data space, where the initialisation block of the unit's file names them. They lie in
// plain blocks, as do the places that the linker fills: neither may be written over the other.
#pragma once
#include "exec/dataspace/DataPlaces.h"
#include "exec/dataspace/KQEntryRec.h"
#include <vector>

struct DSTableKind {
    int32_t DSInit::* place;  // in the type map
    int32_t DSInit::* count;
    int32_t recordSize;
};
inline constexpr DSTableKind kDebugTable{&DSInit::debugTablePlace, &DSInit::debugNodeCount, 8};
inline constexpr DSTableKind kDebugIndex{&DSInit::debugIndexPlace, &DSInit::debugNodeCount, 4};
inline constexpr DSTableKind kStartNodes{&DSInit::startNodesPlace, &DSInit::startNodeCount, 4};
inline constexpr DSTableKind kSignals{&DSInit::afterProbesPlace, &DSInit::afterProbeCount, sizeof(DSSignal)};
inline constexpr DSTableKind kPanelElements{&DSInit::fpElementTablePlace, &DSInit::fpElementCount, sizeof(FPDCOInfoTableEntry)};
inline constexpr DSTableKind kClumps{&DSInit::clumpsPlace, &DSInit::clumpCount, sizeof(QElement)};
inline constexpr DSTableKind kCharts{&DSInit::chartsPlace, &DSInit::chartCount, 4};  // each has more than its first word
inline constexpr DSTableKind kCallOffsets{&DSInit::callOffsetsPlace, &DSInit::callOffsetCount, 8};
inline constexpr DSTableKind kNodeFlags{&DSInit::nodeFlagsPlace, &DSInit::nodeFlagCount, 1};
inline constexpr DSTableKind kListH{&DSInit::listHPlace, &DSInit::countH, 4};
inline constexpr DSTableKind kProfilerResults{&DSInit::profilerResultsPlace, &DSInit::profilerResultCount, 32};

// Its offset; 0: it has no records.
inline int32_t DSLocateTable(const DSHeader* header, const DSInit* init, const DSTableKind& kind)
{
    return init->*kind.count ? header->typeMap->GetDSOffset(init->*kind.place) : 0;
}

int64_t WordsOfLists(const DSInit& init);  // of the six lists, which lie one behind the other

struct DSTableUse {
    const char* name;
    int32_t place;
    int64_t size;               // negative: a wrong count
    bool isInOneEntry = true;
};
std::vector<DSTableUse> TablesOf(DSHeader* header);  // that a unit has
bool HasRoomFor(const DSTM& map, const DSTableUse& table);

// Of a unit that was read from its file, also before its first preparation for running. The table of calls is one of places, which the
// linker fills: it stands apart, and is empty without calls.
std::vector<DSRange> RangesOfEngine(DSHeader* header);
DSRange RangeOfCalls(DSHeader* header);
