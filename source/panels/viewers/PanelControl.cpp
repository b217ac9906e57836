/*
 * Decides which observer may operate a unit's panel, and tells the clients. A request is granted
 * at once if nobody holds control or the holder has to yield; otherwise it waits, and a remote
 * holder's time starts to run. Control that is released goes first to a waiting local observer,
 * then to the next waiting client, and falls back to the local observer if none waits. The state
 * lies in each observer's status, deadline and request number, so the holder is looked up afresh
 * for each decision. A holder has to lose its status before control is passed on.
 */
#include "panels/viewers/PanelControl.h"
#include "components/IJQMain.h"
#include "context/ContextIterators.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/threads/ThMutex.h"
#include "core/times/Uptime.h"
#include "exec/dataspace/DataSpace.h"
#include "panels/serving/FPServerConnection.h"
#include "panels/units/PanelAccess.h"
#include "units/Gexon.h"
#include <algorithm>

using Observer = RemoteFPObserver;

// -- What clients are told

template <class Words> static MgErr Send(const Observer& observer, FPOpCode opCode, const Words& words)
{
    FPServerConnection* const connection = observer.GetConnection();
    if (!connection) {
        DBG_REPORT(kDWarn, "a remote observer has no connection !!!");
        return kArgErr;
    }
    return connection->SendPacket(std::move(FPMsgInfo(opCode, observer.GetKQRefS(), observer.GetKQRefC()).Saying(words)));
}

enum Answer : uint32_t { kRefused, kQueued, kGranted };
static MgErr AnswerRequest(const Observer& observer, Answer answer) { return Send(observer, kFPControlGranted, FPControlWords{answer}); }

// -- Time limits

static void Limit(Observer* observer, const Gexon* unit)
{
    // A limit equal to kNoDeadline means that the client may keep control as long as it likes, so
    // it isn't told of a limit.
    const uint32_t seconds = KQAccessLevel(unit);
    if (observer->Debugs() || seconds == Observer::kNoDeadline)
        return;
    const uint32_t now = UptimeInSecs();
    // With now at 1000 and a limit of 300, the deadline is 1300. A huge limit is cut so that the
    // sum is at most kNoDeadline - 1; it could otherwise wrap round or be taken for no deadline.
    observer->deadline = now + std::min(seconds, Observer::kNoDeadline - 1 - now);
    (void)Send(*observer, kFPControlTime, FPControlTimeWords{seconds});
    // The new deadline may come before the one that the timer is set for.
    CheckControlTimeouts();
}

// Returns the seconds that the observer may still keep control. If its time is over, asks it to give up control and returns kNoDeadline.
static uint32_t CheckTime(FPObserver* observer, uint32_t now)
{
    const FPObserver::Status status = observer->GetStatus();
    // An observer that has already been told to give up control isn't told again at each check.
    if (!observer->IsRemotePanelObserver() || !observer->HasControl() || status == FPObserver::kIsToGiveUp)
        return Observer::kNoDeadline;
    const uint32_t deadline = static_cast<Observer*>(observer)->deadline;
    // With a deadline of 1300, one second is left at 1299, and at 1300 the time is over.
    if (deadline == Observer::kNoDeadline || deadline > now)
        return deadline == Observer::kNoDeadline ? deadline : deadline - now;
    (void)observer->GiveupControlRight();
    return Observer::kNoDeadline;
}

void CheckControlTimeouts()
{
    IJQMain& main = Component<IJQMain>::Get();
    // Stopped first, so that no timer stays behind when no deadline is left.
    main.KillTimer(kControlTimer);
    const uint32_t now = UptimeInSecs();
    uint32_t next = Observer::kNoDeadline;
    for (TestSetIterator units(gMyComputerJQContext); units; ++units)
        if ((*units)->m_remoteViewers)
            for (FPObserver* const observer : FPObserversOf(*units))
                next = std::min(next, CheckTime(observer, now));
    // The timer takes milliseconds, so the wait is cut to 2147483 seconds, which still fits into
    // 31 bits. After a longer wait is cut, the next check finds time left and sets the timer
    // again.
    if (next != Observer::kNoDeadline)
        main.StartTimer(kControlTimer, std::min(next, uint32_t(INT32_MAX / 1000)) * 1000);
}

// -- Asking for control

static MgErr Queue(Observer* requester, FPObserver* controller, const Gexon* unit)
{
    // The first request that has to wait starts the holder's time. Later ones find a deadline and
    // leave it alone, so they can't extend it.
    if (controller->IsRemotePanelObserver() && controller->GetStatus() == FPObserver::kTookControl)
        if (auto* const remote = static_cast<Observer*>(controller); remote->deadline == Observer::kNoDeadline)
            Limit(remote, unit);
    // Counts across all units. NextControlRequester uses the number to order requests that are
    // otherwise equal.
    static uint32_t gLastRequest = 0;
    requester->request = ++gLastRequest;
    requester->SetFPObserverStatus(FPObserver::kWaitsForControl);
    return AnswerRequest(*requester, kQueued);
}

static MgErr Grant(Observer* requester, OrNull<FPObserver*> controller)
{
    if (controller)
        (void)controller->GiveupControlRight();
    // A new holder starts without a deadline. It gets one when it accepts control while others
    // wait, or when the next request is queued.
    requester->deadline = Observer::kNoDeadline;
    const MgErr err = AnswerRequest(*requester, kGranted);
    // Also sets the status of panels inside this one, of which the client is told next.
    requester->SetFPObserverStatus(FPObserver::kTookControl);
    // The requester has control even if the answer couldn't be sent.
    return err;
}

static bool YieldsToClients(OrNull<const FPObserver*> controller)
{
    // A local observer that took control explicitly doesn't yield, and neither does a remote one.
    return !controller || (controller->IsLocalPanelObserver() && controller->GetStatus() == FPObserver::kControls);
}

static bool IsFreeFor(const FPServerConnection& connection, OrNull<const FPObserver*> controller)
{
    // A debugging connection also overrides a local observer that took control, but not another
    // client. The controller can't be null in the second part, because the first one has accepted
    // null.
    return YieldsToClients(controller) || (connection.Debugs() && controller->IsLocalPanelObserver());
}

bool MayOperate(const FPServerConnection& connection, const Gexon* unit)
{
    const Observer* const observer = FindRemoteFPObserver(unit, &connection);
    return observer && (observer->HasControl() || IsFreeFor(connection, FindControllingFPObserver(unit)));
}

MgErr RequestPanelControl(FPServerConnection& connection, Gexon* unit)
{
    Observer* const requester = FindRemoteFPObserver(unit, &connection);
    if (!requester) {
        DBG_REPORT(kDWarnInternal, "FPServerConnection::SrvrFPClientRequestControllerPriv: no remote fpObserver found");
        return kNoErr;
    }
    if (!connection.Debugs() && !connection.rights.controls)
        return AnswerRequest(*requester, kRefused);
    // A repeated request gets no answer and keeps its place in the queue.
    if (requester->HasControl() || requester->GetStatus() == FPObserver::kWaitsForControl)
        return kNoErr;
    FPObserver* const controller = FindControllingFPObserver(unit);
    if (!controller && FPObserversOf(unit).size() > 1)  // with a single observer, no panel was shown before
        DBG_REPORT(kDWarnInternal, "No controlling observer found when client requested control");
    // Queue needs a controller, and gets one: without any, IsFreeFor is true.
    return IsFreeFor(connection, controller) ? Grant(requester, controller) : Queue(requester, controller, unit);
}

void TellPanelControlAgain(FPServerConnection& connection, Gexon* unit)
{
    Observer* const observer = FindRemoteFPObserver(unit, &connection);
    if (!observer || observer->GetStatus() == FPObserver::kWatches)
        return;
    (void)AnswerRequest(*observer, observer->HasControl() ? kGranted : kQueued);
    // The client was just told that it has control, so the demand to give it up has to follow
    // again.
    if (observer->GetStatus() == FPObserver::kIsToGiveUp)
        (void)observer->GiveupControlRight();
}

void PanelControlAccepted(FPServerConnection& connection, Gexon* unit)
{
    Observer* const observer = FindRemoteFPObserver(unit, &connection);
    if (!observer)
        return;
    const auto waits = [](const FPObserver* each) { return each->GetStatus() == FPObserver::kWaitsForControl; };
    // A waiting local observer counts too. If nobody waits, the time stays unlimited until Queue
    // starts it.
    if (std::ranges::none_of(FPObserversOf(unit), waits))
        observer->deadline = Observer::kNoDeadline;
    else if (observer->deadline == Observer::kNoDeadline)  // a repeated answer doesn't extend the client's time
        Limit(observer, unit);
}

// -- Giving up control

Observer* NextControlRequester(const Gexon* unit)
{
    // Times are in whole seconds, so ties are possible. Of two clients waiting since second 50,
    // the one with the higher address goes first; at the same address, request 7 goes before
    // request 8. An observer without a connection counts as address 0.
    const auto before = [](const Observer* one, const Observer* other) {
        const auto ip = [](const Observer* each) { return each->GetConnection() ? each->GetConnection()->Peer().ip : 0; };
        if (one->StatusTime() != other->StatusTime())
            return one->StatusTime() < other->StatusTime();
        return ip(one) != ip(other) ? ip(one) > ip(other) : one->request < other->request;
    };
    Observer* next = nullptr;
    for (FPObserver* const each : FPObserversOf(unit))
        if (each->IsRemotePanelObserver() && each->GetStatus() == FPObserver::kWaitsForControl)
            if (auto* const remote = static_cast<Observer*>(each); !next || before(remote, next))
                next = remote;
    return next;
}

// Returns false if no client waits; the caller then decides about the local observer. The former
// remote holder must have lost its status already, since Grant is given no controller here.
static bool PassOn(const Gexon* unit)
{
    Observer* const next = NextControlRequester(unit);
    if (!next)
        return false;
    (void)Grant(next, nullptr);  // a client that can't be told is disconnected soon, and control passes to another one
    if (FPObserver* const local = GetLocalFPObserver(unit))
        local->SetFPObserverStatus(FPObserver::kWatches);
    return true;
}

void ReleasePanelControl(FPServerConnection& connection, Gexon* unit)
{
    Observer* const observer = FindRemoteFPObserver(unit, &connection);
    if (!observer) {
        DBG_REPORT(kDWarnInternal, "Could not find the remote fp observer");
        return;
    }
    observer->deadline = Observer::kNoDeadline;
    observer->SetFPObserverStatus(FPObserver::kWatches);
    CheckControlTimeouts();
    FPObserver* const local = GetLocalFPObserver(unit);
    // A waiting local observer goes before all clients, however long they have waited.
    if (local && local->GetStatus() == FPObserver::kWaitsForControl)
        return local->AcceptControlRight(true);
    if (PassOn(unit) || !local)
        return;
    // Without a claim of its own, the local observer gets kControls and so yields to the next
    // request.
    local->AcceptControlRight(false);
    // Reads the status that AcceptControlRight has just set, so it has to come after it.
    observer->SetSubPanelLocalStatus(local->GetStatus());
}

void HostGivesUpControl(Gexon* unit)
{
    FPObserver* const local = GetLocalFPObserver(unit);
    if (!local || local->GetStatus() != FPObserver::kTookControl)
        return;
    // Has to come before PassOn, or the next client would be granted control while the local
    // observer still held it.
    local->SetFPObserverStatusInternal(FPObserver::kWatches);
    if (!PassOn(unit))
        local->AcceptControlRight(false);
}

void ReassignPanelControl(Gexon* unit, bool localTakes, ClientNotice notice)
{
    FPObserver* const local = GetLocalFPObserver(unit);
    // A local observer that took control keeps it, even if localTakes is set.
    if (local && local->GetStatus() == FPObserver::kTookControl)
        return;
    if (Observer* const observer = KQIsControlledByRemoteClient(unit)) {
        observer->deadline = Observer::kNoDeadline;
        observer->SetFPObserverStatus(FPObserver::kWatches);
        FPServerConnection* const connection = observer->GetConnection();
        if (connection && notice == kTellsClient)
            (void)Send(*observer, kFPControlLost, FPWords{});
        if (connection && !connection->Debugs()) {  // the client won't answer questions for this panel any more
            connection->attributeCalls.SignalAll(kConnClosedErr, unit);
            connection->questions.FinishAll(unit);
        }
    }
    // With localTakes, PassOn isn't called and waiting clients stay in the queue. Otherwise the
    // local observer gets control only if no client waits.
    if ((localTakes || !PassOn(unit)) && local)
        local->AcceptControlRight(localTakes);
}

// -- Panels inside others

void FollowOuterPanel(Observer* inside, Gexon* unit, FPObserver::Status status)
{
    // If nobody controls the inner panel, a grant at the outer one changes nothing here. If the
    // client already controls it, YieldsToClients is false and control isn't granted twice.
    FPObserver* const controller = FindControllingFPObserver(unit);
    if (status == FPObserver::kWatches && inside->HasControl())
        ReassignPanelControl(unit, false, kTellsClient);
    else if (status == FPObserver::kIsToGiveUp && inside->GetStatus() == FPObserver::kTookControl)
        inside->SetFPObserverStatus(status);
    // Control is taken only from a holder that yields to clients.
    else if (status == FPObserver::kTookControl && controller && YieldsToClients(controller))
        (void)Grant(inside, controller);
}

// -- Who has control

Observer* KQIsControlledByRemoteClient(OrNull<const Gexon*> unit)
{
    // Spares units without viewers the copy of their list, which matters because
    // CheckCallersForRemoteController asks for each caller in turn.
    if (!unit || !unit->m_remoteViewers)
        return nullptr;
    for (FPObserver* const observer : FPObserversOf(unit))
        if (observer->IsRemotePanelObserver() && observer->HasControl())
            return static_cast<Observer*>(observer);
    return nullptr;
}

// Returns null if the unit has no caller. A unit that runs by itself is noted as its own caller.
static DSHeader* CallerOf(DSHeader* header)
{
    const ThMutexHolder holder(header->entry.rights);
    const QElement* const caller = header->entry.caller;
    // A unit that is its own caller has to end the chain here, or the walk up the callers would
    // never finish.
    return caller && caller->dataSpace != header ? caller->dataSpace : nullptr;
}

RemoteControllerOfCall CheckCallersForRemoteController(DSHeader* header)
{
    // Starts with the unit itself, and the nearest controlled one wins. If A calls B, B calls C,
    // and clients control A and B, a search from C returns B.
    for (DSHeader* each = header; each; each = CallerOf(each))
        if (const Observer* const controller = KQIsControlledByRemoteClient(each->unit))
            return {controller->GetConnection(), each->unit};
    return {};
}
