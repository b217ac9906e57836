#include "app/start/Watching.h"
#include "app/events/PendingWork.h"
#include "config/Settings.h"
#include "debugger/DebugMethods.h"
#include "debugger/NodeEvents.h"
#include "exec/debugging/Debuggee.h"

static constexpr PendingWork kHeldNodes = {.anyPending = DebuggerHasPendingWork, .doPending = DebuggerDoPendingWork};

MgErr StartWatching()
{
    gNewStyleNodeDebug = GetSetting("NewStyleNodeDebug");
    if (const MgErr err = fq::jq::remoteobject::RegisterDbgMethods())
        return err;
    InitSingleNodeExecRecord();
    RegisterPendingWork(&kHeldNodes);
    return kNoErr;
}

void StopWatching()
{
    UnregisterPendingWork(&kHeldNodes);
    UninitKQDebuggerSupport();
}
