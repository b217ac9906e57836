// Measures the nodes of units that were compiled for it: their code notes when each begins and ends, in a table inside the
// data space. Only the thread that runs a node writes its entry.
#pragma once
#include "components/IGeneratedCodeProfiler.h"
#include "core/HRTime.h"
#include <string>
#include <vector>

class IServiceObject;

enum GencodeProfileMode : uint32_t { kCountRDTSC, kHRTimeRaw, kHRTimeNs, kHiResClockRaw, kHiResClockNs };  // above: counts only

// What clients set, as the settings' type has it.
struct GencodeProfileSettings {
    GencodeProfileMode mode;
    uint8_t profilesKQ, profilesClumps, profilesDiagrams, profilesStructures, profilesNodes;
};

struct GencodeProfileNode {
    uint32_t id, parentId, uid, clumpId;
    std::string name;
};

// Of one unit, which owns it.
struct GexonData {
    GencodeProfileSettings settings = {};
    std::vector<GencodeProfileNode> nodes;  // by the entries' node index
};

IGeneratedCodeProfiler* GetGeneratedCodeProfilerInterface();
IServiceObject* GetGenCodeService();  // has nothing to start

namespace GeneratedCodeProfiler {

constexpr uint32_t kResultTag = 0x54515242;  // "TQRB"

struct DataSpaceResultTableEntry {
    _HRTime start, accumulated;
    uint64_t count;
    uint32_t node, tag;
};
static_assert(sizeof(DataSpaceResultTableEntry) == 32);

// Compiled code calls these.
DataSpaceResultTableEntry* InitCallback(DataSpaceResultTableEntry* table, uint32_t index);
void BeginCallback(DataSpaceResultTableEntry* table, uint32_t index, GencodeProfileMode mode);
void EndCallback(DataSpaceResultTableEntry* table, uint32_t index, GencodeProfileMode mode);

}  // namespace GeneratedCodeProfiler
