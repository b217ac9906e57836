#include "variables/io/IORunTimeLibrary.h"

namespace fq::variable {

static constexpr ModuleEntryName kNames[] = {  // ORDER IORunTimeEntries
    {"ICVGetVariableReference"},
    {"ICVGetFxpVariableReference"},
    {"ICVCloseVariableReference"},
    {"ICVGetSessionSizeInElements"},
    {"ICVReadVariable"},
    {"ICVWriteVariable"},
    {"ICVReadContainer"},
    {"ICVWriteContainer"},
    {"ICVCheckReadWriteAccess"},
    {"ICVGetChildren"},
    {"ICVGetDescendants"},
    {"ICVResolveURLAndGetLeafClassName"},
    {"ICVGetVarDatatype"},
};
static constinit ModuleEntries<IORunTimeEntries> gIORunTimeLibrary("fqjqicv_runtime", kNames);

const IORunTimeEntries* GetIORunTimeLibrary() { return gIORunTimeLibrary.Get(); }
void UnloadIORunTimeLibrary() { gIORunTimeLibrary.Unload(); }

}  // namespace fq::variable
