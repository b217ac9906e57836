#include "exec/running/KQDoneProc.h"
#include "components/IFrontPanelExec.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/Temporarily.h"
#include "core/threads/ThMutex.h"
#include "diagnostics/AlwaysLogged.h"
#include "exec/calls/SynchGo.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/InvariantCode.h"
#include "context/KQTypes.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/interfaces/IKQReservation.h"
#include "exec/notices/KQNotifications.h"
#include "exec/panel/PanelData.h"
#include "exec/running/ExternalCallers.h"
#include "exec/systems/BackgroundExec.h"
#include "exec/systems/ESysImports.h"
#include <optional>

static bool gIsEndTold;  // main thread only
void EndOfRunIsTold() { gIsEndTold = true; }

namespace {

// Collects the references that the end of the run closes, to close them together.
class CloseBatch {
public:
    CloseBatch() : m_batch(Server().CreateKQRefCloseBatchManager(true))
    {
        if (m_batch && Server().KQRefCloseBatchManager_GetError(m_batch))
            DBG_REPORT(kDWarnInternal, "Out of memory.");
    }
    ~CloseBatch()
    {
        if (!m_batch)
            return;
        (void)Server().KQRefCloseBatchManager_Finish(m_batch);  // it reports its own errors
        Server().DeleteKQRefCloseBatchManager(m_batch);
    }
    CloseBatch(const CloseBatch&) = delete;
    CloseBatch& operator=(const CloseBatch&) = delete;

private:
    static IAppServerExec& Server() { return Component<IAppServerExec>::Get(); }
    KQRefCloseBatchManager* m_batch;
};

// Ends a run. Its end is recorded before anything is notified of it: clean-ups, callbacks and notices may start the
// next run, and a reset at that time finds no old run to wait for.
class EndOfRun {
public:
    explicit EndOfRun(DataSpace* dataSpace)
        : m_dataSpace(dataSpace), m_header(dataSpace->Header()), m_unit(m_header->unit), m_state(DSExecutionState(m_header)),
          m_wasReset(Write())
    {
    }
    void Do();
    void DoForProxy();

private:
    bool Write() const;  // returns whether the run was reset
    void UpdatePanel();
    void SetOutputsToDefaults();
    bool RunAgain();
    void BecomeIdle();
    void CleanUpAndLog();
    void Release();

    std::optional<CloseBatch> m_batch{std::in_place};
    DataSpace* const m_dataSpace;
    DSHeader* const m_header;
    Gexon* const m_unit;
    IKQExecutionState* const m_state;
    const bool m_wasReset;
};

bool EndOfRun::Write() const
{
    const auto end = [](QElement& clump) { clump.state = kQEIdle, clump.isBeingStopped = 0; };
    const ThMutexHolder holder(m_header->entry.rights);
    const bool wasReset = m_header->goElement.isBeingStopped;
    end(m_header->goElement);
    if (wasReset && DSUnitKind(m_header) == kPxCallerKQ)
        end(m_header->entry.callee);
    return wasReset;
}

void EndOfRun::Do()
{
    const bool again = !m_wasReset && m_state->GetKQFreeRun() && !Component<IEditor>::Get().HasCtrlErr(m_unit);
    if (!again)
        ContextSendKQDoneStarted(m_unit);
    UpdatePanel();
    if (again && RunAgain())
        return;
    BecomeIdle();
    ContextSendKQDoneComplete(m_unit);
}

void EndOfRun::UpdatePanel()
{
    Component<IFrontPanelExec>::Get().ProcessUpdateQueue(m_dataSpace, m_unit, 0);
    if (!IsRunnableKQType(DSUnitKind(m_header)))
        return;
    for (int32_t i = 0; i < m_header->fpElementCount; i++)
        if (RefreshDCOFromOperateData(m_header, i)) {
            Notify_DCOExecValueChanged(m_unit, uint32_t(i), true, 0);
            Component<IFrontPanelExec>::Get().TellOfExecValue(m_unit, i, 1);
        }
}

// Clears the outputs, so that the next run doesn't seem to have a result already. Values set by people are kept, and
// so are charts, which show many runs.
void EndOfRun::SetOutputsToDefaults()
{
    if (!IsRunnableKQType(DSUnitKind(m_header)))
        return;
    for (int32_t i = 0; i < m_header->fpElementCount; i++)
        if (const FPDCOInfoTableEntry* const element = DSFPElement(m_header, i);
            element && element->isIndicator && !(element->displayFlags & kFPDCOHasCharts))
            (void)CodeDCODfltMsg(m_dataSpace, i, 0);  // without memory the element keeps its value
}

// Returns false if the unit was stopped while the next run was being prepared.
bool EndOfRun::RunAgain()
{
    IKQReservation& reservation = Component<IKQReservation>::Get();
    SetOutputsToDefaults();
    CallCleanupProcs(m_dataSpace);
    m_header->goElement.isClone = ExecUnits().IsCloneKQ(m_unit);
    const GettingReady ready({.run = m_dataSpace});
    {
        const SetAside returnsTo(&m_header->goElement);  // this function does, so the program isn't deleted meanwhile
        m_batch.reset();  // the next run may take long to get ready, and what others release meanwhile is closed at once
    }
    reservation.ReserveUnreserveDS(m_dataSpace, false);
    reservation.ReserveUnreserveDS(m_dataSpace, true);
    m_batch.emplace();
    m_header->goElement.isClone = 0;
    if (!m_state->GetKQFreeRun() || ready.WasStopped()) {
        ContextSendKQDoneStarted(m_unit);
        return false;
    }
    GoDS(m_dataSpace, ExecUnits().KQPriority(m_unit), 1);
    return true;
}

void EndOfRun::BecomeIdle()
{
    m_state->SetKQFreeRun(false);
    if (m_wasReset)
        CallResetCleanupProcs(m_dataSpace);
    m_state->UpdateRunningState();
    IAppServerExec& server = Component<IAppServerExec>::Get();
    if (server.DSHasKQRef(m_dataSpace))
        server.KqroKQBecomeIdle(m_dataSpace);
    else
        Release();
    CleanUpAndLog();
    CheckSetSystemIdle();
}

void EndOfRun::CleanUpAndLog()
{
    uint8_t name[256];
    ExecUnits().FileName(m_unit, name);  // before a clean-up procedure closes the unit
    const Temporarily toldByNow(&gIsEndTold, false);  // the clean-up can wait for the ends of other runs
    CallCleanupProcs(m_dataSpace);
    if (gIsEndTold)
        return;
    const AlwaysLogged event;
    DBG_REPORT(kDPrintf, DbgFmtPStr(name) << (m_wasReset ? " was stopped" : " has ended"));
}

void EndOfRun::Release()
{
    IKQReservation& reservation = Component<IKQReservation>::Get();
    if (HasOwnRun(m_state->GetKQExecState()))
        ExecUnits().SetKQWasActive(m_unit, true);
    reservation.ReserveUnreserveDS(m_dataSpace, false);
    m_state->SetKQIdle();
    reservation.ReserveUnreserveSubKQsOfKQ(m_unit, false);
    ExecUnits().SetKQWasActive(m_unit, false);
    reservation.KQReservable(m_unit);
}

void EndOfRun::DoForProxy()
{
    if (m_wasReset)
        CallResetCleanupProcs(m_dataSpace);
    ExecUnits().PxCallerDone(m_dataSpace, m_wasReset);
    ContextSendKQDoneComplete(m_unit);
}

}  // namespace

void KQDoneProc(DataSpace* dataSpace)
{
    EndOfRun end(dataSpace);
    if (DSUnitKind(dataSpace->Header()) == kPxCallerKQ)
        end.DoForProxy();
    else
        end.Do();
}

void KQErrorStopEventProc(const KQErrorStop& stop)
{
    DSHeader* const header = stop.dataSpace->Header();
    const uint32_t since = DSCallCounter(header) - stop.callCounter;
    if (since <= 1)
        Component<IEditor>::Get().KQErrorNotify(header->unit, stop.dataSpace, stop.unit, stop.node, stop.error, stop.modifier);
    if (stop.modifier)
        stop.modifier->Delete();
    if (since != 0)
        return;
    uint8_t name[256];
    ExecUnits().FileName(header->unit, name);
    NotifyExternalCallerAbort(name);
    ContextResetDataSpace(stop.dataSpace, 0);
}
