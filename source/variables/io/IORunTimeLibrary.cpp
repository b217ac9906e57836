#include "variables/io/IORunTimeLibrary.h"

namespace fq::variable {

static constexpr ModuleEntry kEntries[] = {
    {offsetof(IORunTimeEntries, getVariableReference), "ICVGetVariableReference"},
    {offsetof(IORunTimeEntries, getFxpVariableReference), "ICVGetFxpVariableReference"},
    {offsetof(IORunTimeEntries, closeVariableReference), "ICVCloseVariableReference"},
    {offsetof(IORunTimeEntries, getSessionSizeInElements), "ICVGetSessionSizeInElements"},
    {offsetof(IORunTimeEntries, readVariable), "ICVReadVariable"},
    {offsetof(IORunTimeEntries, writeVariable), "ICVWriteVariable"},
    {offsetof(IORunTimeEntries, readContainer), "ICVReadContainer"},
    {offsetof(IORunTimeEntries, writeContainer), "ICVWriteContainer"},
    {offsetof(IORunTimeEntries, checkReadWriteAccess), "ICVCheckReadWriteAccess"},
    {offsetof(IORunTimeEntries, getChildren), "ICVGetChildren"},
    {offsetof(IORunTimeEntries, getDescendants), "ICVGetDescendants"},
    {offsetof(IORunTimeEntries, resolveURLAndGetLeafClassName), "ICVResolveURLAndGetLeafClassName"},
    {offsetof(IORunTimeEntries, getVarDatatype), "ICVGetVarDatatype"},
};
static constexpr char kFile[] = "fqjqicv_runtime.out";
static constinit ModuleEntries<IORunTimeEntries> gIORunTimeLibrary(kFile, kEntries, nullptr, LoadExternalLibFromResDir);

const IORunTimeEntries* GetIORunTimeLibrary(bool isNeeded)
{
    MgErr err = kNoErr;
    const IORunTimeEntries* const entries = gIORunTimeLibrary.Get(&err);
    if (isNeeded && IsModuleMissing(err))
        ReportMissingModule(kFile);
    return entries;
}

void UnloadIORunTimeLibrary() { gIORunTimeLibrary.Unload(); }

}  // namespace fq::variable
