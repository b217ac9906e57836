// A reference has to be reserved before its unit is called. Reserving chooses the data space in which the unit runs, and keeps the unit and
// everything that it calls ready to run.
#include "components/IEditor.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/memory/LettingGo.h"
#include "diagnostics/AlwaysLogged.h"
#include "exec/calls/ResetList.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/InvariantCode.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/ESystem.h"
#include "server/proxy/PxCallers.h"
#include "server/refs/CallGate.h"
#include "server/refs/Opening.h"
#include "units/clones/KQClones.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include "units/KQHealth.h"
#include "units/KQReservation.h"

bool IsFreeToClose(const Gexon* unit) { return KQHoldCountIsZero(unit) && !KQHasReferences(unit, nullptr) && !HostHas(unit); }

static void ReserveDS(DataSpace* dataSpace, bool reserve) { GetKQReservationInterface()->ReserveUnreserveDS(dataSpace, reserve); }

// -- Reserving

// False if the unit's code was compiled for another connector pane: it has no call record, so callers can't pass values.
static bool HasCallRecord(const Gexon* unit)
{
    const DataSpace* const data = unit->m_execution.codeBlock && unit->Kind() != kPolyKQ ? unit->m_execution.dataBlock : nullptr;
    return !data || data->Header()->paramTable;
}

static MgErr CheckReservation(const KQRef* ref)
{
    const Gexon* const unit = ref->targetKQ;
    const KQExecState state = unit->m_execution.GetKQExecState();
    if (!IsRunnableKQType(unit->Kind()))
        return kWrongKQKindErr;
    if (unit->m_instrState & kKQNoPatching)
        return kWrongStateErr;
    // Trusted references skip this check. For others, denied access comes before missing friends:
    // with both flags set the error is kLibraryAccessErr.
    if (!(ref->refFlags & kKQRefTrusted) && ref->kqroFlags & (kKqroAccessDenied | kKqroNeedsFriends))
        return ref->kqroFlags & kKqroAccessDenied ? kLibraryAccessErr : kNeedsFriendsErr;
    if (state == kKQBad || LacksCode(unit))
        return kKQBadErr;
    const bool isBusy = state == kKQActive && !unit->IsReentrant();
    return isBusy || !HasCallRecord(unit) ? kWrongStateErr : kNoErr;
}

static LinkIdentity CallerOf(const KQRef* ref)
{
    return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("kqServer"), ref->targetKQ->GetContext(), nullptr);
}

MgErr MakeCloneFor(KQRef* ref, const LinkIdentity& caller)
{
    Gexon* const clone = NewCloneKQ(ref->targetKQ, caller, 0, int32_t(ref->selfRef), nullptr, false);
    if (!clone)
        return kMemErr;
    const ThMutexHolder holder(gKQRefMutex);
    // The clone is finished before the mutex is taken. Calls are paused while targetDS changes, so
    // that none picks its data space in the middle of the change.
    const PausedCalls calls(*ref);
    ref->targetDS = clone->m_execution.dataBlock;
    return kNoErr;
}

// True if the reference can do without a clone: the unit isn't reentrant, or it has
// kKQSharedClones and the reference has kKqroOwnDataSpace.
static bool UsesOwnDataSpace(const KQRef* ref)
{
    return !ref->targetKQ->IsReentrant() || (ref->targetKQ->m_persistFlags1 & kKQSharedClones && ref->kqroFlags & kKqroOwnDataSpace);
}

// There are three ways to run the unit. Without kKQRefClonesHere, calls go through a proxy caller.
// With it, the reference uses the unit's own data space if UsesOwnDataSpace says so, and a new
// clone if not. GiveUpDataSpace has to undo each of them, so a new way needs a branch there too.
static MgErr ChooseDataSpace(KQRef* ref)
{
    if (!(ref->refFlags & kKQRefClonesHere))
        return AttachPxCaller(ref);
    if (!UsesOwnDataSpace(ref))
        return MakeCloneFor(ref, CallerOf(ref));
    const ThMutexHolder holder(gKQRefMutex);
    ref->targetDS = ref->targetKQ->m_execution.dataBlock;
    return kNoErr;
}

static void GiveUpDataSpace(KQRef* ref);

// Sets the reservation state last. Until then RunningSpaceOf finds no run for the reference, and
// errors from the checks or from the choice of a data space return without GiveUpDataSpace.
static MgErr Reserve(KQRef* ref, const GettingReady& ready)
{
    if (const MgErr err = CheckReservation(ref))
        return err;
    if (!GetKQReservationInterface()->HasMemory())
        return kMemErr;
    Component<IEditor>::Get().ClearKQEdit(ref->targetKQ, true, kClearedForCalls);
    if (const MgErr err = ChooseDataSpace(ref))
        return err;
    ReserveDS(ref->targetDS, true);
    ReserveUnreserveKQ(ref->targetKQ, true);
    // Has to be undone here: the state isn't kKQRefReserved yet, so a later KqroUnreserveRef
    // wouldn't give up the data space.
    if (const MgErr err = ready.Error()) {
        GiveUpDataSpace(ref);
        return err;
    }
    // The proxy caller has a priority of its own. If no unit here has the same one, no thread runs it yet.
    (void)StartThreadsForUsedPriorities(ref->proxyCaller ? ref->proxyCaller->Header()->lookupPriority : kSubroutinePriority);
    const ThMutexHolder holder(gKQRefMutex);
    const PausedCalls calls(*ref);
    ref->reservation = kKQRefReserved;
    return kNoErr;
}

// The units may take long to get ready, and meanwhile the client may release the reference.
static MgErr Reserve(KQRef* ref, const Caller& caller)
{
    const uint32_t number = ref->selfRef;
    if (GettingReady::IsRef(number))
        return kWrongStateErr;  // by a request that this thread returns to
    // The lambda limits the life of ready, so that the reference no longer counts as getting ready
    // when ReleaseAfterReservation has it deleted.
    const MgErr err = [&] {
        const GettingReady ready({.ref = number, .isAwaited = [&] { return caller.StillWaits(); }});
        return CodeOf([&] { return Reserve(ref, ready); });
    }();
    ReleaseAfterReservation(number);
    return err;
}

// -- Releasing a reservation

static void ClearStarted(KQRef* ref) { ref->kqroFlags &= ~kKqroStartedByMethod; }

// Ends a run that a method started without a reservation. If there is no data space for it, only
// the flag is cleared.
static void ResetIfStarted(KQRef* ref)
{
    if (!(ref->kqroFlags & kKqroStartedByMethod))
        return;
    if (DataSpace* const dataSpace = KQRefEffectiveDS(ref, false))
        ContextResetDataSpace(dataSpace, 0);
    ClearStarted(ref);
}

static void Unreserve(Gexon* unit, DataSpace* dataSpace)
{
    ReserveDS(dataSpace, false);
    ReserveUnreserveKQ(unit, false);
}

static void UseOwnDataSpace(KQRef* ref, OrNull<DataSpace*> disposed)
{
    {
        const ThMutexHolder holder(gKQRefMutex);
        const PausedCalls calls(*ref);
        ref->targetDS = ref->targetKQ->m_execution.dataBlock;
    }
    if (disposed && UpdateKQRefsTargetDS(ref->targetKQ, disposed))
        DBG_REPORT(kDPrintf, "Had to Fix KQRef target.ds, this should not be necessary");
}

void EndCloneFor(KQRef* ref, const LinkIdentity& caller)
{
    DataSpace* const dataSpace = ref->targetDS;
    Gexon* const clone = dataSpace->Header()->unit;
    // The hold count is read while the clone is purgeable, and so shows whether others still need
    // it. If they do, the purgeability is taken back and the clone stays.
    clone->SetPurgeability(true);
    const bool disposes = KQHoldCountIsZero(clone);
    if (!disposes)
        clone->SetPurgeability(false);
    // Needs the number that is stored in the clone, so it has to come before DisposeParallelDS.
    UnpatchCloneName(ref->targetKQ, clone->m_clone.number, caller, 0, int32_t(ref->selfRef), nullptr, true);
    if (disposes)
        DisposeParallelDS(dataSpace, nullptr);
    UseOwnDataSpace(ref, disposes ? dataSpace : nullptr);
}

static void ReleaseClone(KQRef* ref, Gexon* clone)
{
    ClearStarted(ref);
    clone->m_flags6 &= ~kKQRefMarkerA;
    // Has to come before EndCloneFor, which makes targetDS point to the unit's own data space: the
    // clone's would then stay reserved.
    Unreserve(ref->targetKQ, ref->targetDS);
    EndCloneFor(ref, CallerOf(ref));
}

static bool HasClone(const KQRef* ref)
{
    const Gexon* const unit = ref->targetKQ && ref->targetDS ? ref->targetDS->Header()->unit : nullptr;
    return unit && unit->IsClone() && unit != ref->targetKQ;
}

// Finds the data space of a run that belongs to this reference, or null. A call through the proxy
// caller comes first. Otherwise the reference must be marked as running and have an instance of
// its own; without a proxy caller that means a clone. A run in the unit's own data space therefore
// isn't reported, and a release doesn't stop it.
static DataSpace* RunningSpaceOf(const KQRef* ref)
{
    if (ref->reservation != kKQRefReserved)
        return nullptr;
    if (ref->proxyCaller && IsPxCalling(ref))
        return ref->proxyCaller;
    const bool hasInstance = ref->proxyCaller ? bool(ref->refFlags & kKQRefOwnChoiceOfDS) : HasClone(ref);
    return ref->kqroFlags & kKqroRunning && hasInstance ? KQRefEffectiveDS(ref, true) : nullptr;
}

bool StopRunOf(const KQRef* ref)
{
    DataSpace* const running = RunningSpaceOf(ref);
    if (running)
        ContextResetDataSpace(running, 0);
    return running;
}

void StopRunsOf(const std::vector<uint32_t>& refs)
{
    for (const uint32_t ref : refs)
        if (KQRef* record = nullptr; !gKQRefJar.GetCookieInfo(ref, &record))
            (void)StopRunOf(record);
}

// Returns false if something still runs after that time.
static bool EndRunInTime(uint32_t ref, uint32_t patienceMs)
{
    constexpr int32_t kMostRuns = 2;  // a client may have started a run and also called the unit: the second begins when the first has ended
    const LettingGo reserve;
    KQRef* record = nullptr;
    // The record is looked up again in each round, as the reference may be deleted during a wait.
    // The patience counts for each run: with 1000 ms, two runs may take about 2000 ms together.
    for (int32_t i = 0; i < kMostRuns && !gKQRefJar.GetCookieInfo(ref, &record); i++)
        if (DataSpace* const running = RunningSpaceOf(record); running && !StopAndWait({running}, patienceMs))
            return false;
    // Carries out a release that came during the run, so the record may be gone when this function
    // returns.
    FinishRelease(ref);
    return true;
}

void EndRunOf(uint32_t ref) { (void)EndRunInTime(ref, UINT32_MAX); }

// Undoes ChooseDataSpace and the reservations made after it. It leaves the reservation state
// alone, which is up to the callers.
static void GiveUpDataSpace(KQRef* ref)
{
    Gexon* const unit = ref->targetDS ? ref->targetDS->Header()->unit : nullptr;
    if (!ref->targetKQ || !unit)
        return;  // the unit was deleted with all its data spaces
    if (ref->proxyCaller)
        DetachPxCaller(ref), ReserveUnreserveKQ(ref->targetKQ, false);
    else if (HasClone(ref))
        ReleaseClone(ref, unit);
    else
        Unreserve(ref->targetKQ, ref->targetDS);
}

MgErr KqroUnreserveRef(KQRef* ref)
{
    switch (ref->reservation) {
    case kKQRefFree: return ResetIfStarted(ref), kNoErr;
    case kKQRefHeld: return ref->reservation = kKQRefFree, kNoErr;
    case kKQRefReserved: break;
    default: DBG_REPORT(kDWarn, "bogus reservation state"); return kArgErr;
    }
    {
        // Calls are counted while they are paused and the mutex is held, so none can begin between
        // the count and the change to kKQRefFree. Both are let go before GiveUpDataSpace, which
        // takes the mutex itself on some paths.
        const ThMutexHolder holder(gKQRefMutex);
        const PausedCalls calls(*ref);
        if (ref->gate->Calls())
            return kNotReservedErr;
        ref->reservation = kKQRefFree;
    }
    return CodeOf([&] { GiveUpDataSpace(ref); });
}

// -- Changing a reservation

static MgErr TellOfEndlessRun(const Gexon* unit)
{
    const AlwaysLogged event;
    DBG_REPORT(kDPrintf, unit << " was stopped, but doesn't end: the reference to it stays reserved");
    return kWrongStateErr;
}

// Each change goes through kKQRefFree: the run is ended, the old reservation given up, and only
// then a new one made. If the new one fails, the reference stays free and doesn't return to its
// former state.
MgErr KQRefSetRefReservation(KQRef* ref, KQRefReservation state, const Caller& caller)
{
    constexpr uint32_t kPatienceMs = 1000;  // clients and outside code may change the reservation while the unit doesn't look whether it was stopped
    if (ref->reservation == uint32_t(state))
        return kNoErr;
    const uint32_t number = ref->selfRef;
    const bool hasEnded = EndRunInTime(number, kPatienceMs);
    // The wait may have deleted the reference, so the number is checked before the record is read
    // again.
    if (!gKQRefJar.IsACookie(number))
        return kBadKQRefErr;
    if (!hasEnded)
        return TellOfEndlessRun(ref->targetKQ);
    if (const MgErr err = KqroUnreserveRef(ref))
        return err;
    switch (state) {
    case kKQRefFree: return kNoErr;
    case kKQRefHeld: return kNotReservedErr;
    // The target is null if the unit is gone, and then there is nothing to reserve.
    case kKQRefReserved: return ref->targetKQ ? Reserve(ref, caller) : kBadKQRefErr;
    }
    DBG_REPORT(kDWarn, "KqroSetRefReservation : bogus res");
    return kArgErr;
}
