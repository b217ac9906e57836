// What the code of a unit calls for its script nodes, on the thread of the clump that runs the node.
#pragma once
#include "core/Types.h"

class ScriptDLLObj;
struct DSHeader;
struct ErrorIOClust;

struct ScriptVariable {
    int32_t name;      // its place in the data space: a C string
    int32_t type;      // an entry of the type map
    void* data;
    uint32_t isOutput; // bit 0
};

// One for each node, in the data space.
struct ScriptNodeTable {
    QuadChar tag;            // "SRTB"
    void* instance;          // the server's; null: none
    ScriptDLLObj* server;    // null: it could not be loaded
    int32_t script;          // as a variable's name
    int32_t count;
    ScriptVariable* Variables() { return reinterpret_cast<ScriptVariable*>(this + 1); }
};
static_assert(sizeof(ScriptNodeTable) == 20 && sizeof(ScriptVariable) == 16);

void ScriptNodeInitServer(ScriptNodeTable* table);
void ScriptNodeCleanup(ScriptNodeTable* table);
// Outputs that were not taken back before an error keep their values. The cluster, which may be null, tells of errors only.
MgErr ScriptNodeExec(DSHeader* header, ScriptNodeTable* table, OrNull<ErrorIOClust*> cluster, int32_t nodeOrNone);
