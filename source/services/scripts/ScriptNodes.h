// Called by a unit's code for its script nodes, on the thread of the clump that runs the node.
#pragma once
#include "core/Types.h"

class ScriptDLLObj;
struct DSHeader;
struct ErrorIOClust;

struct ScriptVariable {
    int32_t name;      // offset in the data space of a C string
    int32_t type;      // index in the type map
    void* data;
    uint32_t isOutput; // bit 0
};

// Each script node has one, in the data space.
struct ScriptNodeTable {
    QuadChar tag;            // "SRTB"
    void* instance;          // belongs to the server; null if there is none
    ScriptDLLObj* server;    // null if the server could not be loaded
    int32_t script;          // offset in the data space of a C string
    int32_t count;
    ScriptVariable* Variables() { return reinterpret_cast<ScriptVariable*>(this + 1); }
};
static_assert(sizeof(ScriptNodeTable) == 20 && sizeof(ScriptVariable) == 16);

void ScriptNodeInitServer(ScriptNodeTable* table);
void ScriptNodeCleanup(ScriptNodeTable* table);
// Runs the script. After an error, outputs that were not yet read back keep their values. The cluster, which may be null,
// only receives errors.
MgErr ScriptNodeExec(DSHeader* header, ScriptNodeTable* table, OrNull<ErrorIOClust*> cluster, int32_t nodeOrNone);
