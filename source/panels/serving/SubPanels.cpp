#include "panels/serving/SubPanels.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "panels/messages/UnitMessages.h"
#include "panels/serving/OpenPanel.h"
#include "panels/viewers/PanelControl.h"
#include "panels/viewers/PanelMode.h"
#include "units/Gexon.h"

// Sends a question to the client. Its answer repeats the question's number, and lets the waiting clump continue.
static MgErr Ask(FPServerConnection& connection, FPMsgInfo&& message, uint32_t flags, const Gexon* unit, OrNull<const QElement*> waiting)
{
    uint32_t number = 0;
    const MgErr err = CodeOf([&] {
        if (waiting) {
            OrThrow(connection.questions.Add(std::make_unique<FPSubKQAsyncRef>(unit, waiting), &number));
            connection.AwaitAnswer();
        }
        return connection.SendPacket(std::move(message.Saying(FPQuestionWords{number, flags})));
    });
    if (err && number)
        (void)connection.questions.Take(number);  // the caller lets the clump continue
    return err;
}

// -- Opening

static bool ShowForCall(FPServerConnection& connection, Gexon* unit, OrNull<const QElement*> waiting, uint32_t flags)
{
    if (unit->IsEmbedded() || unit->IsClone()) {
        (void)connection.SendPacket(FPMsgInfo(kFPPanelRefresh));
        return false;
    }
    if (!unit->m_execution.GetKQExecState())
        return false;
    uint32_t ref = 0;
    EnterRemotePanelMode(unit);
    if (CodeOf([&] { return PrepareRemotePanelInstance(connection, unit, &ref, false); })) {
        LeaveRemotePanelMode(unit);
        return false;
    }
    if (!Ask(connection, FPMsgInfo(kFPOpenSubKQ, ref), flags, unit, waiting))
        return waiting;
    (void)connection.CloseKQForConnection(ref);
    return false;
}

// Gives the client control of a panel that it already has open in the background.
static void GiveControl(FPServerConnection& connection, Gexon* unit, RemoteFPObserver* observer, uint32_t flags)
{
    FPObserver* const controller = FindControllingFPObserver(unit);
    if (controller && !controller->IsLocalPanelObserver())
        return;
    FPMsgInfo message(kFPGiveUpControl, observer->GetKQRefS(), observer->GetKQRefC());
    message.Saying(FPGiveUpControlWords{FPObserver::kTookControl});
    if (connection.SendPacket(std::move(message)))
        return;
    observer->SetFPObserverStatus(FPObserver::kTookControl);
    if (controller)
        controller->SetFPObserverStatus(FPObserver::kWatches);
    if (flags)
        (void)connection.SendPacket(FPMsgInfo(kFPShowPanel, observer->GetKQRefS(), observer->GetKQRefC()));
}

static bool ShowToDebugger(FPServerConnection& connection, Gexon* unit, const RemoteFPObserver& observer, OrNull<const QElement*> waiting,
                           uint32_t flags)
{
    return !SendAllControlValues(connection, observer.GetKQRefS()) &&
           !Ask(connection, FPMsgInfo(kFPSubKQShown, observer.GetKQRefS(), observer.GetKQRefC()), flags, unit, waiting) && waiting;
}

bool OpenSubPanel(Gexon* unit, OrNull<QElement*> waiting, uint32_t panelWord)
{
    DataSpace* const space = unit->m_execution.dataBlock;
    FPServerConnection* const connection = space ? CheckCallersForRemoteController(space->Header()).connection : nullptr;
    if (!connection)
        return false;
    if (connection->IsAsleep()) {
        if (connection->units.ServerRefnumOfKQ(unit) && !FindRemoteFPObserver(unit, connection))
            return false;
        waiting = nullptr;
    }
    RemoteFPObserver* const observer = FindRemoteFPObserver(unit, connection);
    if (!observer)
        return ShowForCall(*connection, unit, waiting, panelWord);
    if (!observer->HasControl())
        GiveControl(*connection, unit, observer, panelWord);
    else if (connection->Debugs())
        return ShowToDebugger(*connection, unit, *observer, waiting, panelWord);
    return false;
}

// -- Closing

// Returns whether the viewer's panel was opened for a call. Panel clients keep the panels that they have opened themselves; for debuggers
// only an open panel counts.
static bool IsOpenForCall(const PanelViewer& viewer, const Gexon* unit)
{
    const FPServerConnectionPtr connection = HeldFPConnection(viewer.connection);
    const ServedUnit* const served = connection ? connection->units.Find(viewer.serverRef) : nullptr;
    const RemoteFPObserver* const observer = FindRemoteFPObserver(unit, connection.get());
    return viewer.debugs ? observer && observer->showsPanel : served && served->isForCall;
}

// Closes the panel at one viewer. The client with control closes it and answers; others are only told that it is closed.
static bool CloseAt(const PanelViewer& viewer, Gexon* unit, OrNull<const QElement*> waiting)
{
    const FPServerConnectionPtr connection = HeldFPConnection(viewer.connection);
    if (!connection)
        return false;
    if (connection->IsAsleep())
        waiting = nullptr;
    if (!connection->Debugs())
        (void)connection->CloseKQForConnection(viewer.serverRef);
    if (viewer.hasControl)
        return !Ask(*connection, FPMsgInfo(kFPCloseSubKQ, viewer.serverRef, viewer.clientRef), 0, unit, waiting) && waiting;
    if (!connection->Debugs())
        (void)connection->SendPacket(FPMsgInfo(kFPKQClosed, viewer.serverRef, viewer.clientRef));
    return false;
}

// Closes the panel at clients that haven't confirmed it, because they sleep. They would show it when they wake.
static void CloseUnconfirmed(const Gexon* unit)
{
    for (const FPServerConnectionPtr& connection : AllFPConnections()) {
        const ServedUnit* const served = connection->units.Find(connection->units.ServerRefnumOfKQ(unit));
        if (!served || !served->isForCall || connection->Debugs() || FindRemoteFPObserver(unit, connection.get()))
            continue;
        const uint32_t ref = served->ref;
        (void)connection->SendPacket(FPMsgInfo(kFPKQClosed, ref));
        (void)connection->CloseKQForConnection(ref);
    }
}

bool CloseSubPanel(Gexon* unit, OrNull<QElement*> waiting)
{
    const std::vector<PanelViewer> viewers = ViewersOf(unit);
    FPObserver* const local = viewers.empty() ? GetLocalFPObserver(unit) : nullptr;
    if (local && local->GetStatus() != FPObserver::kTookControl)
        local->SetFPObserverStatus(FPObserver::kControls);
    bool isAsked = false;
    for (const PanelViewer& viewer : viewers)
        if (!waiting || IsOpenForCall(viewer, unit))
            // If one client can't be asked, the others are still told.
            (void)CodeOf([&] { isAsked |= CloseAt(viewer, unit, isAsked ? nullptr : waiting); });
    (void)CodeOf([&] { CloseUnconfirmed(unit); });  // without memory, too, the caller must know that it has to wait
    return isAsked;
}
