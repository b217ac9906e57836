#include "exec/dataspace/DSHeader.h"
#include "external/ExtCode.h"
#include "host/RTEmbEditor.h"
#include "text/strings/LString.h"
#include "types/core/variants/DataVersion.h"

namespace {

struct NodeNames {
    LStrHandle library, routine;
};
struct NodeState {
    uint8_t isInitialised;
    void* routine;  // null if there is none
};
using FindRoutine = MgErr (*)(const char* engine, uint32_t version, int32_t, void** routine, int32_t size);
using Routine = int32_t (*)(void* a9, DSHeader* dataSpace, void* a3, void* a4, void* a5, void* a6, void* a10);

}  // namespace

// Finds the node's routine. Its library stays loaded, because other nodes may have routines in it, too.
static MgErr Find(const NodeNames& names, void** routine)
{
    char name[256];
    ExtLib_t* library = nullptr;
    void* find = nullptr;
    LToCStrN(names.library ? *names.library : nullptr, name, sizeof name);
    MgErr err = LoadExternalLib(name, &library);
    if (!err) {
        LToCStrN(names.routine ? *names.routine : nullptr, name, sizeof name);
        err = LoadExternalFunc(name, &library, &find);
    }
    void* found = nullptr;
    if (!err)
        err = reinterpret_cast<FindRoutine>(find)("Quormex", gJQAPIVersion, 0, &found, sizeof found);
    *routine = err ? nullptr : found;
    return err;
}

int32_t PlugInDDOGenCodeCallBack(DSHeader* dataSpace, void* unused, void* argument3, void* argument4, void* argument5, void* argument6,
                                 int32_t namesOffset, int32_t stateOffset, void* argument9, void* argument10)
{
    auto* const bytes = reinterpret_cast<uint8_t*>(dataSpace);
    auto& node = *reinterpret_cast<NodeState*>(bytes + stateOffset);
    MgErr err = kNoErr;
    if (!node.isInitialised) {
        node.isInitialised = 1;
        err = Find(*reinterpret_cast<const NodeNames*>(bytes + namesOffset), &node.routine);
    }
    return node.routine ? reinterpret_cast<Routine>(node.routine)(argument9, dataSpace, argument3, argument4, argument5, argument6, argument10) : err;
}
