#include "exec/cleanup/RefCleanup.h"
#include "core/DebugStream.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDCluster.h"

struct ReleaseRoutine {
    uint32_t index;  // of the legacy table, in category 1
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

uint32_t GetCallbackFromTDR(const TDR& type, CleanupProc* proc)
{
    if (!Component<IAppServerExec>::IsProvided())
        return 0;
    const ReleaseRoutine& routine = RoutineFor(type);
    if (proc)
        *proc = CleanupOf(routine.release);
    return routine.index;
}

static void RegisterRef(const TDR& type, uint32_t ref)
{
    CleanupProc proc = nullptr;
    if (ref && (type.IsJQObjKQRef() || type.IsJQObjProjectRef() || type.IsJQObjSceneRef()) && GetCallbackFromTDR(type, &proc))
        RTSetCleanupProc(proc, reinterpret_cast<void*>(uintptr_t(ref)), kCleanupOnIdle);
}

static void RegisterFields(const TDRCluster& type, const void* data)
{
    for (uint32_t i = 0; i < type.GetNumElts(); i++)
        RTSetCleanupProcForKQRefsTDR(type.GetEltTD(i), type.GetEltDataPtr(i, data));
}

static void RegisterElements(const TDRArray& type, UHandle array)
{
    if (!array)
        return;
    const TDR element = type.GetEltTD();
    const int32_t size = element.DataSize();
    const auto* datum = static_cast<const uint8_t*>(type.GetFirstEltPtr(array));
    for (int32_t left = NArrayElts(int32_t(type.GetNumDims()), reinterpret_cast<const int32_t*>(*array), nullptr); left > 0; left--, datum += size)
        RTSetCleanupProcForKQRefsTDR(element, datum);
}

int32_t RTSetCleanupProcForKQRefsTDR(const TDR& type, const void* data)
{
    if (!data || !type)
        return 0;
    switch (type.GetTypeCode()) {
    case kTCCluster: RegisterFields(TDRCluster(type), data); break;
    case kTCRefnum: RegisterRef(type, *static_cast<const uint32_t*>(data)); break;
    case kTCArray: RegisterElements(TDRArray(type), *static_cast<const UHandle*>(data)); break;
    case kTCArrayInterface: DBG_REPORT(kDWarnInternal, "RTSetCleanupProcForKQRefsTDR : array interface not handled"); break;
    default: break;
    }
    return 0;
}

int32_t RTSetCleanupProcForKQRefs(const DSTM* typeMap, int32_t index, const void* data)
{
    return RTSetCleanupProcForKQRefsTDR(typeMap->GetTME(index).GetTD(), data);
}
