// Measures the run time of nodes in units that were compiled for profiling. The code of such a unit records
// the begin and end of each node in a table in its data space. Only the thread that runs a node writes the
// node's entry.
#pragma once
#include "components/IGeneratedCodeProfiler.h"
#include "core/HRTime.h"
#include <string>
#include <vector>

class IServiceObject;

// greater values only count calls
enum GencodeProfileMode : uint32_t { kCountRDTSC, kHRTimeRaw, kHRTimeNs, kHiResClockRaw, kHiResClockNs };

// The settings made by clients, in the layout of the settings' type.
struct GencodeProfileSettings {
    GencodeProfileMode mode;
    uint8_t profilesKQ, profilesClumps, profilesDiagrams, profilesStructures, profilesNodes;
};

struct GencodeProfileNode {
    uint32_t id, parentId, uid, clumpId;
    std::string name;
};

// The profiling data of one unit, which owns it.
struct GexonData {
    GencodeProfileSettings settings = {};
    std::vector<GencodeProfileNode> nodes;  // the index is DataSpaceResultTableEntry::node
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
