// The engine's tables in a data space. The initialisation block of the unit's file tells where they
// lie. The tables, and the places that the linker fills in, lie in plain blocks of bytes, and must
// never overlap.
#pragma once
#include "exec/dataspace/DataPlaces.h"
#include "exec/dataspace/KQEntryRec.h"
#include <vector>

struct DSTableKind {
    int32_t DSInit::* place;  // its type-map entry
    int32_t DSInit::* count;
    int32_t recordSize;
};

// An entry of list H: a place on the panel where another unit's panel can be shown.
struct DSSubPanel { uint32_t unused, id; };

inline constexpr DSTableKind kDebugTable{&DSInit::debugTablePlace, &DSInit::debugNodeCount, 8};
inline constexpr DSTableKind kDebugIndex{&DSInit::debugIndexPlace, &DSInit::debugNodeCount, 4};
inline constexpr DSTableKind kStartNodes{&DSInit::startNodesPlace, &DSInit::startNodeCount, 4};
inline constexpr DSTableKind kSignals{&DSInit::afterProbesPlace, &DSInit::afterProbeCount, sizeof(DSSignal)};
inline constexpr DSTableKind kPanelElements{&DSInit::fpElementTablePlace, &DSInit::fpElementCount, sizeof(FPDCOInfoTableEntry)};
inline constexpr DSTableKind kClumps{&DSInit::clumpsPlace, &DSInit::clumpCount, sizeof(QElement)};
inline constexpr DSTableKind kCharts{&DSInit::chartsPlace, &DSInit::chartCount, 4};  // a chart has more words than the first one
inline constexpr DSTableKind kCallOffsets{&DSInit::callOffsetsPlace, &DSInit::callOffsetCount, 8};
inline constexpr DSTableKind kNodeFlags{&DSInit::nodeFlagsPlace, &DSInit::nodeFlagCount, 1};
inline constexpr DSTableKind kListH{&DSInit::listHPlace, &DSInit::countH, sizeof(DSSubPanel)};
inline constexpr DSTableKind kProfilerResults{&DSInit::profilerResultsPlace, &DSInit::profilerResultCount, 32};

// Returns the table's offset, or 0 if it has no records.
inline int32_t DSLocateTable(const DSHeader* header, const DSInit* init, const DSTableKind& kind)
{
    return init->*kind.count ? header->typeMap->GetDSOffset(init->*kind.place) : 0;
}

int64_t WordsOfLists(const DSInit& init);  // total number of words in the six lists, which lie one after the other

struct DSTableUse {
    const char* name;
    int32_t place;
    int64_t size;  // negative: the count is wrong
    bool isInOneEntry = true;
};
std::vector<DSTableUse> TablesOf(DSHeader* header);  // the tables that the unit has
bool HasRoomFor(const DSTM& map, const DSTableUse& table);

// RangesOfEngine returns the parts of the data space that the engine uses, except the table of
// calls, which the linker fills in. RangeOfCalls returns that table, which is empty if the unit
// makes no calls. Both can be called as soon as the unit was read from its file.
std::vector<DSRange> RangesOfEngine(DSHeader* header);
DSRange RangeOfCalls(DSHeader* header);
