#include "exec/running/ExecEvents.h"
#include "components/IDebugger.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/notices/KQNotifications.h"
#include "exec/running/KQDoneProc.h"
#include "exec/running/KQNormalCRoutine.h"
#include "exec/running/PanelNotices.h"

template <class T> static T* Object(uint32_t word) { return reinterpret_cast<T*>(uintptr_t(word)); }

static IDebugger* DebuggerOf(Gexon* unit) { return ExecUnits().IsValidKQ(unit) ? ExecUnits().GetDebugger(unit) : nullptr; }

static void SubKQCallEventProc(const uint32_t args[8])
{
    if (IDebugger* const debugger = DebuggerOf(Object<Gexon>(args[0])))
        debugger->SubKQCall(args[4], int32_t(args[3]), args[2]);
}

static void StepDoneEventProc(Gexon* unit)
{
    if (IDebugger* const debugger = DebuggerOf(unit))
        debugger->SStepComplete();
}

void HandleExecEvent(CodeEvent code, const uint32_t args[8])
{
    switch (code) {
    case kPanelOpenEvent: return PanelOpenEventProc(args);
    case kPanelCloseEvent: return PanelCloseEventProc(args);
    case kPanelLateCloseEvent: return PanelLateCloseEventProc(args);
    case kKQDoneEvent: return KQDoneProc(Object<DataSpace>(args[0]));
    case kPanelWaitEvent: return KQPanelWaitEventProc(Object<DSHeader>(args[0]));
    case kErrorStopEvent:
        return KQErrorStopEventProc({Object<DataSpace>(args[0]), Object<Gexon>(args[1]), int32_t(args[2]), MgErr(args[3]), args[4],
                                     Object<IKQErrorNotifyModifyString>(args[5])});
    case kSubKQCallEvent: return SubKQCallEventProc(args);
    case kStepDoneEvent: return StepDoneEventProc(Object<Gexon>(args[0]));
    case kRunStateEvent: return Notify_KQExecDSRunStateChanged(Object<Gexon>(args[0]), 0);
    default: break;
    }
}
