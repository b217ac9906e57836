#include "exec/cleanup/RefCleanup.h"
#include "core/DebugStream.h"
#include "types/kinds/RefVisitor.h"

struct ReleaseRoutine {
    uint32_t index;  // in the legacy table, which is category 1
    RefRelease release;
};
static constexpr ReleaseRoutine kReleasesKQ = {0x1009A, kReleaseKQRef};
static constexpr ReleaseRoutine kReleasesProject = {0x100E7, kReleaseProjRef};
static constexpr ReleaseRoutine kReleasesApp = {0x10099, kReleaseJQAppRef};
static constexpr ReleaseRoutine kReleasesObject = {0x1009C, kReleaseJQObjRef};

static const ReleaseRoutine& RoutineFor(const TDR& type)
{
    if (type.IsJQObjKQRef())
        return kReleasesKQ;
    if (type.IsJQObjProjectRef() || type.IsJQObjSceneRef())
        return kReleasesProject;
    if (type.IsJQObjAppRef())
        return kReleasesApp;
    if (type.IsJQObjRef())
        return kReleasesObject;
    DBG_REPORT(kDWarnInternal, "GetCallbackFromTDR : Unexpected reference type");
    return kReleasesKQ;
}

uint32_t GetCallbackFromTDR(const TDR& type, OrNull<CleanupProc*> proc)
{
    if (!Component<IAppServerExec>::IsProvided())
        return 0;
    const ReleaseRoutine& routine = RoutineFor(type);
    if (proc)
        *proc = CleanupOf(routine.release);
    return routine.index;
}

static MgErr RegisterRef(const TDR& type, const uint32_t* ref)
{
    CleanupProc proc = nullptr;
    if ((type.IsJQObjKQRef() || type.IsJQObjProjectRef() || type.IsJQObjSceneRef()) && GetCallbackFromTDR(type, &proc))
        RTSetCleanupProc(proc, reinterpret_cast<void*>(uintptr_t(*ref)), kCleanupOnIdle);
    return kNoErr;
}

int32_t RTSetCleanupProcForKQRefsTDR(const TDR& type, const void* data)
{
    (void)VisitAllRefs(type, const_cast<void*>(data), RegisterRef);
    return 0;
}

int32_t RTSetCleanupProcForKQRefs(const DSTM* typeMap, int32_t tmi, const void* data)
{
    return RTSetCleanupProcForKQRefsTDR(typeMap->GetTME(tmi).GetTD(), data);
}
