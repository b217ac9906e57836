#include "app/start/Watching.h"
#include "app/events/MainEvents.h"
#include "app/events/PendingWork.h"
#include "config/Settings.h"
#include "debugger/DebugMethods.h"
#include "debugger/NodeEvents.h"
#include "debugger/profiler/KQProfiler.h"
#include "debugger/profiler/ProfileRecords.h"
#include "debugger/trace/TraceTool.h"
#include "exec/debugging/Debuggee.h"
#include "exec/profiling/KQProfile.h"
#include "services/probes/ProbeRuntime.h"

static constexpr PendingWork kHeldNodes = {.anyPending = DebuggerHasPendingWork, .doPending = DebuggerDoPendingWork};

static MgErr StartProfiling()
{
    if (const MgErr err = InitProfileLock())
        return err;
    RegisterCodeHandler(kProfileUpdateEvent, [](const uint32_t*) { DisposeAllProfStatsIfOff(); });
    Component<IContextProfiler>::Provide(GetKQProfiler());
    return InitTraceTool();
}

// Stops profiling. Units that end later leave no records.
static void StopProfiling()
{
    UninitTraceTool();
    Component<IContextProfiler>::Get().SetProfilerState(false, nullptr);
    Component<IContextProfiler>::Provide(nullptr);
    RegisterCodeHandler(kProfileUpdateEvent, nullptr);
    UninitProfileLock();
}

MgErr StartWatching()
{
    Component<IProbeRuntime>::Provide(GetProbeRuntime());
    gNewStyleNodeDebug = GetSetting("NewStyleNodeDebug");
    if (const MgErr err = fq::jq::remoteobject::RegisterDbgMethods())
        return err;
    InitSingleNodeExecRecord();
    RegisterPendingWork(&kHeldNodes);
    return StartProfiling();
}

void StopWatching()
{
    StopProfiling();
    UnregisterPendingWork(&kHeldNodes);
    UninitKQDebuggerSupport();
    Component<IProbeRuntime>::Provide(nullptr);
}
