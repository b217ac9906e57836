/*
 * Decides when a unit may leave memory, and takes it apart when it does. A hold count, references,
 * runs and calls of the main thread can each keep a unit; KQIsPurgeableCore weighs them up. Close
 * and PostPurgeKQ only post a request, which holds the unit until CloseOrPurgeKQProc runs it
 * between events. From there the way leads through Purge or MarkAndPurge to
 * PhasedCloseDisconnectResetAndRemove, which ends the unit's run and then removes the unit or
 * merely cleans it up. Disposal itself has a fixed order: DisposeKQCore strips the unit while it
 * can still be named, the link object goes, and DeleteKQObject frees the memory last.
 */
#include "units/KQDisposal.h"
#include "components/IContextProfiler.h"
#include "components/PostWork.h"
#include "context/ContextApi.h"
#include "context/ContextHelpers.h"
#include "context/ContextNotify.h"
#include "context/JQContext.h"
#include "core/memory/LettingGo.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IJQManager.h"
#include "exec/systems/BackgroundExec.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkIdentityBreadCrumb.h"
#include "linker/graph/LinkObj.h"
#include "linker/graph/LinkRef.h"
#include "types/core/UnusedTypes.h"
#include "types/core/variants/TagDataTable.h"
#include "units/clones/ClonePool.h"
#include "units/clones/KQClones.h"
#include "units/graph/DownLoadableLinkObj.h"
#include "units/KQDataSpace.h"
#include "units/KQImports.h"
#include "units/KQKinds.h"
#include "units/KQReservation.h"
#include "units/LoadInstrumentSource.h"
#include "units/PostedClosings.h"
#include "units/testset/TestSet.h"
#include "units/testset/TestSetCleanup.h"

// The state alone can be wrong, as when a host reports another one.
bool RunsItself(const Gexon* unit)
{
    const DataSpace* const dataSpace = unit->m_execution.dataBlock;
    // The second test looks at the data space's own start element, so a run is noticed even if the
    // state doesn't show it.
    return HasOwnRun(unit->m_execution.GetKQExecState()) || (dataSpace && dataSpace->Header()->goElement.state);
}

static void EndRun(Gexon* unit)
{
    Component<IEditor>::Get().RemoveHiliteKQ(unit);
    unit->GetContext()->ResetKQ(unit->m_execution.dataBlock, 0);
    ContextResetDataSpace(unit->m_execution.dataBlock, 1);
}

bool IsKeptByOthers(LinkObj* object)
{
    bool isKept = false;
    // Asks each reference, even after one has refused.
    for (AllRefsIterator refs(object->GetRefdBy()); refs.More(); refs.Next())
        isKept |= !refs.Current()->ConsentsToPurgeRefee();
    return isKept;
}

// Returns whether the unit has no run of its own, but runs or gets ready for a caller, which keeps it loaded.
static bool WorksForCaller(const Gexon* unit)
{
    const bool hasCaller = unit->m_callers.Count() > 0 || unit->IsClone() || (unit->m_linkObj && IsKeptByOthers(unit->m_linkObj));
    return !HasOwnRun(unit->m_execution.GetKQExecState()) && hasCaller;
}

bool KQIsProbe(const Gexon* unit)
{
    // A standard unit also counts as a probe as long as it has a data space that it probes.
    return unit->Kind() == kProbeKQ || (unit->Kind() == kStandardKQ && unit->m_probe.dataSpace);
}

// Adds or removes a hold on the unit. A wrong count is corrected at once.

int32_t Gexon::SetPurgeability(bool purgeable)
{
    // The sum is taken in one atomic step, and count is the value right after it. Giving up a hold
    // may lead down to 0, and adding one must lead to at least 1.
    const int32_t count = m_holdCount += purgeable ? -1 : 1;
    const int32_t least = purgeable ? 0 : 1;
    if (count >= least)
        return count;
    if (purgeable)
        DBG_REPORT(kDWarnInternal, "SetPurgeability TRUE became negative for " << m_identity);
    else
        DBG_REPORT(kDWarnInternal, "SetPurgeability FALSE was negative for " << m_identity);
    // Lifts the count to the least value unless another thread has done so meanwhile. With no hold
    // left, giving one up yields -1, which is put back to 0; the caller still gets -1 and can tell
    // that something was wrong.
    for (int32_t now = m_holdCount; now < least && !m_holdCount.compare_exchange_weak(now, least);) {
    }
    return count;
}

int32_t SetPurgeabilityProc(Gexon* unit, bool purgeable) { return unit->SetPurgeability(purgeable); }
bool KQHoldCountIsZero(const Gexon* unit) { return unit->m_holdCount == 0; }

static void DropHolds(Gexon* unit)
{
    // Repeats until the exchange succeeds or the count is no longer positive, so a hold added by
    // another thread in between is dropped as well.
    for (int32_t now = unit->m_holdCount; now > 0 && !unit->m_holdCount.compare_exchange_weak(now, 0);) {
    }
}

// Returns whether the unit has a run of its own, or its data space is running. A run of its own begins before the
// data space is taken for it.
bool KQIsActive(const Gexon* unit)
{
    const DataSpace* const dataSpace = unit->m_execution.dataBlock;
    return HasOwnRun(unit->m_execution.GetKQExecState()) || (dataSpace && dataSpace->Header()->running);
}

// Returns whether no reference is reserved for calls: each of these has a data space of the proxy caller.
static bool HasNoClients(const Gexon* proxyCaller)
{
    const DataSpace* const first = proxyCaller->m_execution.dataBlock;
    return !first || !first->Header()->nextClone;
}

bool HostHas(const Gexon* unit)
{
    const auto* const object = static_cast<const DownLoadableLinkObj*>(unit->m_linkObj);
    // A unit without a link object can still be kept for the host by its flag.
    return (object && object->GetEjqChannel()) || unit->m_flags5 & kKQKeptForHost;
}

bool IsMainThreadIn(const Gexon* unit) { return SetAside::FindOf(unit); }

bool KQIsPurgeableCore(Gexon* unit)
{
    // These three reasons can't be overruled by the mark for purging, which is looked at only in
    // the last line.
    if (Component<IAppServerExec>::Get().KQHasReferences(unit, nullptr) || !KQHoldCountIsZero(unit) || unit->m_flags3 & kKQNeverPurgeable)
        return false;
    // A proxy caller stays while a reference has a data space chained behind its first one, and
    // even without clients it goes only if its flag allows it.
    if (unit->Kind() == kPxCallerKQ && !(unit->m_flags4 & kKQProxyMayGo && HasNoClients(unit)))
        return false;
    if (KQIsProbe(unit) && unit->m_probe.dataSpace && !(unit->m_flags5 & kKQProbeMayGo))
        return false;
    if (IsMainThreadIn(unit))
        return false;
    // The mark for purging overrules a run and the host's wish, but none of the reasons above.
    return !(KQIsActive(unit) || unit->m_flags5 & kKQKeptForHost) || (unit->m_linkObj && unit->m_linkObj->HasFlags(kObjMarkedForPurge));
}

// With a link object the whole graph has a say; without one only the unit's own state counts.
bool Gexon::IsPurgeable() { return m_linkObj ? m_linkObj->HasConsentToPurge() : KQIsPurgeableCore(this); }

// Takes a probe off its wire, which would otherwise go on naming the deleted probe.
static void LeaveWire(Gexon* unit)
{
    if (unit->m_probe.dataSpace)
        Component<IProbeRuntime>::Get().UnhookProbe(unit);
}

void ForcePurgeable(Gexon* unit)
{
    LeaveWire(unit);
    if (unit->IsClone()) {
        DBG_REPORT(kDWarn, "No clones should be coming through this code! The purgeability will get set wrong.");
        return;
    }
    // The clean-ups run before DropHolds, so that they can still give up their holds in the
    // ordinary way. Whatever remains afterwards is dropped.
    if (!KQHoldCountIsZero(unit))  // clean-ups that hold the unit may have other things to release, too
        CleanupTableUpdate(nullptr, nullptr, nullptr, nullptr, kCleanupForHeldUnit, unit, nullptr);
    DropHolds(unit);
}

// -- Closing and purging, which the main thread does between its events

static void PostCloseOrPurge(Gexon* unit, PurgeMode mode)
{
    const LettingGo reserve;  // uses the memory reserve, because the request isn't repeated
    // This hold belongs to the posted request and keeps the unit in memory until the request runs.
    // CloseOrPurgeKQProc gives it up, or the line below if posting fails, and ForgetClosings does
    // so for requests that it withdraws.
    unit->SetPurgeability(false);
    if (PostWork<CloseOrPurgeKQProc>({.disturbs = Disturbs::kCalls}, unit, mode))
        unit->SetPurgeability(true);
}

void Gexon::Close(PurgeMode mode)
{
    if (m_flags6 & kKQIgnoresClose)
        return;
    // The flag is read only when the posted work runs, so of several pending requests the latest
    // decides for all: Close followed by PostPurgeKQ makes both run as purges.
    m_flags6 &= ~kKQPurgeRequested;
    PostCloseOrPurge(this, mode);
}

void PostPurgeKQ(Gexon* unit, PurgeMode mode)
{
    if (unit->m_flags6 & kKQIgnoresClose)
        return;
    unit->m_flags6 |= kKQPurgeRequested;
    PostCloseOrPurge(unit, mode);
}

static void CloseEnded(void* unit) { static_cast<Gexon*>(unit)->Close(kPurges); }

void CloseAtEndOfRun(Gexon* unit)
{
    (void)RTSetCleanupProcForKey(unit, CloseEnded, unit, kCleanupRemove);  // there may be no entry from an earlier call in the same run
    if (!RTSetCleanupProcForKey(unit, CloseEnded, unit, kCleanupOnIdle))
        DBG_REPORT(kDWarn, unit << " will remain loaded after its run, because memory is short");
}

void CloseOrPurgeKQProc(Gexon* unit, PurgeMode mode)
{
    // Must come first: KQIsPurgeableCore would otherwise count the request's own hold and refuse.
    // From the purge below on, the unit may be deleted and must not be touched.
    unit->SetPurgeability(true);
    {
        AutoCloseOperation closing;
        if (KQIsProbe(unit))
            Component<IProbeRuntime>::Get().UnhookProbe(unit);
        const bool close = !(unit->m_flags6 & kKQPurgeRequested);
        if (mode == kPurges)
            unit->Purge(close, 0);
        else
            unit->MarkAndPurge(close, 0);
    }
    Component<IEditor>::Get().CheckEmptyTestSet();
}

bool ForgetClosings(Gexon* unit)
{
    // Every withdrawn request had a hold of its own, so three of them give up three holds.
    const int32_t count = PurgeWork<CloseOrPurgeKQProc>(unit) + Component<IAppServerExec>::Get().KQRefCloseBatchManager_StripDyingKQPtrFromBatches(unit);
    for (int32_t left = count; left > 0; left--)
        unit->SetPurgeability(true);
    return count;
}

bool GoesAfterItsCall(Gexon* unit, bool closes, PurgeMode mode)
{
    // Finds out whether the main thread is inside a call of the unit. If so, the unit can't be
    // taken apart under it, and the wish is posted again to be met after the call.
    const DataSpace* const entered = SetAside::FindOf(unit);
    if (!entered)
        return false;
    // Also gives up the holds of the withdrawn requests, so that the hold count tested next shows
    // only other holders.
    if (mode == kMarksAndPurges)
        ForgetClosings(unit);  // this purge does all that the posted ones would do
    // Ends the call early only if nobody else depends on the unit; otherwise the call runs to its
    // end.
    if (!WorksForCaller(unit) && KQHoldCountIsZero(unit) && !Component<IAppServerExec>::Get().KQHasReferences(unit, nullptr))
        ContextResetDataSpace(entered->Header()->owner, 0);
    closes ? unit->Close(mode) : PostPurgeKQ(unit, mode);
    return true;
}

bool Gexon::Purge(Bool32 direct, int32_t unused)
{
    // False means here that the unit isn't gone yet, not that the request has failed.
    if (GoesAfterItsCall(this, direct, kPurges))
        return false;
    return m_linkObj ? m_linkObj->Purge(direct, unused) : PhasedCloseDisconnectResetAndRemove(0);
}

bool Gexon::MarkAndPurge(Bool32 direct, int32_t unused)
{
    if (m_linkObj)
        return m_linkObj->MarkAndPurge(direct, unused);
    return !GoesAfterItsCall(this, direct, kMarksAndPurges) && PhasedCloseDisconnectResetAndRemove(0);
}

// Does the actual closing. kClean and kCleanForced keep the unit loaded, kRemove removes it in any
// case, and kRemoveIfFree removes it if IsPurgeable consents. The result says whether the unit was
// removed.
bool Gexon::PhasedCloseDisconnectResetAndRemove(int32_t request)
{
    enum Request { kRemoveIfFree, kClean, kCleanForced, kRemove };
    IAppServerExec& server = Component<IAppServerExec>::Get();
    KQRefCloseBatchManager* const batch = server.CreateKQRefCloseBatchManager(!m_linkObj);
    if (server.KQRefCloseBatchManager_GetError(batch))
        DBG_REPORT(kDWarnInternal, "Out of memory.");

    // Read before the next line adds a hold of its own, which would make every unit look held.
    const bool isHeld = !KQHoldCountIsZero(this);  // by other holders
    SetPurgeability(false);
    // References forbid ending the run unless the request is forced; other holds forbid it too,
    // except for kRemove. With one other hold and kRemoveIfFree, the run goes on and the unit
    // stays.
    const bool mayReset = request == kCleanForced ||
                          (!server.KQHasReferences(this, nullptr) && (request == kRemove || !isHeld));
    const bool isPanel = bool(m_persistFlags2 & kKQRemotePanel);
    if (RunsItself(this) && mayReset && !isPanel)
        EndRun(this);
    if (isPanel)
        server.ProtocolGlobals_RemotePanelCloseInstrument(this);
    // Given up before IsPurgeable is asked, since this hold alone would make it refuse.
    SetPurgeability(true);

    const bool stays = request == kClean || request == kCleanForced;
    const bool removes = request == kRemove || (!stays && IsPurgeable());
    if (removes && m_linkObj) {
        m_linkObj->RemoveRecurse();
    } else if (removes) {
        DisposeInstrument(this, true);
    } else if (!(m_persistFlags1 & kKQErrors & ~kKQBadBelow)) {
        m_instrState |= kKQRunMode;
        Component<IEditor>::Get().ClearKQEdit(this, !stays, kClearedAtClose);
    }
    // The unit may have been deleted above, so from here on only local variables are used.
    server.KQRefCloseBatchManager_Finish(batch);
    server.DeleteKQRefCloseBatchManager(batch);
    return removes;
}

void EndOwnRuns(Gexon* unit)
{
    if (unit->m_persistFlags2 & kKQRemotePanel)
        return;
    LeaveWire(unit);  // the next value would start a probe again
    Gexon* const original = unit->GetOriginal();
    const auto countClones = [=] { return unit->HasClones() ? unit->m_clones->Count() : 0; };
    unit->m_flags6 |= kKQBeingDisposedOf;  // from here on the unit can't be started
    // Set for all clones before the first run is ended, so that none can be started while the
    // others are being stopped.
    for (int32_t i = countClones() - 1; i >= 0; i--)
        unit->m_clones->At(i)->m_flags6 |= kKQBeingDisposedOf;
    // The original is held, also if the unit is a clone, so that it isn't purged while runs are
    // being ended.
    original->SetPurgeability(false);
    if (RunsItself(unit))
        EndRun(unit);
    for (int32_t i = countClones() - 1; i >= 0; i--)  // other clones may be deleted meanwhile
        if (i < countClones() && RunsItself(unit->m_clones->At(i)))
            EndRun(unit->m_clones->At(i));
    original->SetPurgeability(true);
}

// -- Disposal

void DisposeInstrument(Gexon* unit, bool removeLinkObj)
{
    const LinkIdentityBreadCrumb crumb("DisposeInstrument", unit->m_identity);
    LinkObj* const object = removeLinkObj ? unit->m_linkObj : nullptr;
    if (removeLinkObj && !object)
        DBG_REPORT(kDPrintf, "No LinkObj for kq");
    // The unit's contents go while its link object still exists; TellClients, for one, passes that
    // object on.
    DisposeKQCore(unit, removeLinkObj);
    if (object)
        object->RemoveRecurse();
    DeleteKQObject(unit);
}

static void DisposeClones(Gexon* unit)
{
    DisposeClonePool(unit);
    ForgetNameMap(unit);
    // Takes the last clone each time and reads the count anew, so the list may shrink by more than
    // one in a step. The loop ends only because each disposed clone leaves the list.
    while (const int32_t count = unit->m_clones ? unit->m_clones->Count() : 0) {
        Gexon* const clone = unit->m_clones->At(count - 1);
        DisposeInstrument(clone, clone->m_linkObj);  // this also removes the clone from the list
    }
}

static void TellClients(Gexon* unit)
{
    IAppServerExec& server = Component<IAppServerExec>::Get();
    // The reference is set to zero before the message is sent, so whatever the message sets off no
    // longer finds it here.
    if (unit->m_clientRefs.own)
        server.KQRefDestroyMessage(std::exchange(unit->m_clientRefs.own, 0));
    server.CleanUpKQObjReferences(unit);
    // The panel updates still waiting need the data space, so this has to happen before
    // DisposeDataSpaceOf.
    if (unit->m_execution.dataBlock)
        Component<IFrontPanelExec>::Get().ProcessUpdateQueue(unit->m_execution.dataBlock, unit, 0);
    unit->m_instrState &= ~kKQAfterProbesOn;
    Component<IRTProtocol>::Get().RJQCloseInstrument(unit->m_linkObj);
    Component<IRemotePanel>::Get().FPDisconnectClientsOfKQ(unit);
    Component<IRemotePanel>::Get().DeleteAllFPObservers(unit);
    server.CleanUpKQObjReferences(unit);  // again, because references may have been made in order to close the others
}

static void DisposeDataSpaceOf(Gexon* unit)
{
    DataSpace* const dataSpace = unit->m_execution.dataBlock;
    if (!dataSpace)
        return;
    // References to the original that ran the clone's data space return to the original's own.
    Component<IAppServerExec>::Get().UpdateKQRefsTargetDS(unit->GetOriginal(), dataSpace);
    DisposeDataSpace(dataSpace);
    unit->m_execution.dataBlock = nullptr;
}

void RTCleanupCloseKQ(Gexon* unit)
{
    unit->MarkAndPurge(0, 0);
    PurgeTestSet_DEPRECATED(nullptr);
}

// Unlinks the unit from its callers and callees. The linker unbinds calls one by one, but units that were made
// without the linker call each other, too.
static void LeaveNeighbours(Gexon* unit)
{
    if (unit->m_callees.Count())
        Component<IEditor>::Get().PostBuildKQHierEvt();
    // Callees forget the unit as a caller, and callers forget it as a callee. Empty places in
    // either list are passed over.
    for (int32_t i = 0; i < unit->m_callees.Count(); i++)
        if (Gexon* callee = unit->m_callees.At(i))
            callee->RemoveCaller(unit);
    unit->m_callees.Clear();
    for (int32_t i = 0; i < unit->m_callers.Count(); i++)
        if (Gexon* caller = unit->m_callers.At(i); caller && caller->RemoveCallee(unit))
            // Otherwise the caller's next profile would name the deleted unit.
            Component<IContextProfiler>::Get().ProfUnlinkUpdate(caller, unit);
}

static int32_t EventSpeaksOfKQ(const int32_t* event, void* unit) { return PurgeKQEvents(event, static_cast<Gexon*>(unit)); }

// Strips the unit of everything but the object itself. Each step may rely on what later steps
// remove, so a new step must be placed with care: clients are told while the data space still
// exists, and the code block goes after the data space, whose disposal waits for callbacks into
// that code.
void DisposeKQCore(Gexon* unit, bool removeLinkObj)
{
    IAppServerExec& server = Component<IAppServerExec>::Get();
    // Set before anything else, so that the unit can't be started while it is being taken apart.
    unit->m_flags6 |= kKQBeingDisposedOf;
    server.KQRefCloseBatchManager_StripDyingKQPtrFromBatches(unit);
    if (JQContext* const context = unit->GetContext()) {
        if (JQContextInDarkHelper* const application = context->InDark())
            application->Remove(unit);
        CntxtNotifyObservers(context, kContextKQRemoved, unit);
    }
    if (RunsItself(unit))
        DBG_REPORT(kDWarnInternal, "Disposing KQ " << unit << " without calling Reset on it!");
    LeaveWire(unit);
    // Before DropHolds, because a clean-up that gave up a hold afterwards would push the count
    // below zero.
    CallCleanupProcsOfLeaving(unit);
    DropHolds(unit);
    TellClients(unit);
    if (removeLinkObj)
        unit->m_flags3 |= kKQLeaving;
    Component<IEditor>::Get().RemoveHiliteKQ(unit);
    // Before the unit's own data space, which heads the chain that the data spaces of the clones
    // hang on and owns the procedures that they use.
    DisposeClones(unit);
    DisposeDataSpaceOf(unit);
    if (unit->m_clientRefs.list)
        server.DisposeKQRefList(unit);
    // Unlike ForgetClosings this gives up no holds, since DropHolds has already taken them all.
    PurgeWork<CloseOrPurgeKQProc>(unit);
    PurgeWork<RTCleanupCloseKQ>(unit);
    Component<IJQManager>::Get().WPurgeEvents(EventSpeaksOfKQ, unit);
    if (unit->IsClone())
        unit->CloneKQUninit();
    RemoveKQFromTestSet(unit);
    LeaveNeighbours(unit);
    unit->m_auxiliary.Reset();
    // A clone has already let go of the code that it shares with its original.
    if (AlignedBlock* const code = std::exchange(unit->m_execution.codeBlock, nullptr); code && unit->Kind() != kPxCallerKQ && unit->Kind() != kPxCalleeKQ)
        DisposeAlignedBlock(code);
    delete std::exchange(unit->m_dstm, nullptr);
}

// Frees the object after DisposeKQCore has stripped it. The observers are told while the pointer
// is still valid, and they must let go of it then.
void DeleteKQObject(Gexon* unit)
{
    if (IsStandardFamily(unit->Kind()) && static_cast<StandardKQ*>(unit)->m_dataLog)
        Component<IKQDataLog>::Get().DisposeDataLogRec(unit);
    delete std::exchange(unit->m_tagData, nullptr);
    if (unit->m_loadSource)
        unit->m_loadSource->Close(unit);
    ForgetReserved(unit);
    if (unit->GetContext())
        CntxtNotifyObservers(unit->GetContext(), kContextKQDeleted, unit);
    delete unit;
    GarbageCollectDictionariesOnKQDispose();
}

// Returns true for events that name the unit, which marks them for removal from the queue. Two
// kinds are also reported, because a user event is lost with them.
bool PurgeKQEvents(const int32_t* event, Gexon* unit)
{
    const QueuedCodeEvent queued(event);
    if (queued.Named(kNamesUnit) != unit)
        return false;
    if (queued.Code() == kErrorStopEvent || queued.Code() == kUpdateQueueEvent)
        DBG_REPORT(kDPrintf, "PurgeKQEvents: Got rid of user event " << queued.Code());
    return true;
}

void ChgKQState(Gexon* unit, bool bad)
{
    if (unit->m_linkObj) {
        // With a link object the linker works out the state by itself, and the argument bad has no
        // influence.
        if (const MgErr err = unit->m_linkObj->TestIfSelfChangedGoodBadState())
            DBG_REPORT(kDAbort, "Error during ChgKQState. code=" << err);
    } else if (bad) {
        MarkKQBad(unit);
    } else if (!unit->IsBad()) {
        unit->SetExecState(kKQIdle, true);
    }
}
