/*
 * Moves a unit between idle, reserved, active and suspended, and starts, resumes or retries its
 * run. A public method usually announces its change through a MirroredChange and then calls its
 * Private counterpart, which does the work on the record and on the data space's header. Go leads
 * through GoPrivate and LocalGoRights, where the unit is checked, made active and has its callees
 * reserved, to GoDS; GiveUpRun takes those steps back if threads or preparation fail. Callers
 * bracket their use with KQIsReserved and KQIsReservedClear, whose shared reservedCount also
 * decides whether SetKQIdle may really mark the unit idle. The data space can be absent, so
 * methods test dataBlock before they use it.
 */
#include "exec/units/KQExecutionInterface.h"
#include "config/Settings.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/signals/Occurrence.h"
#include "exec/calls/SynchGo.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/InvariantCode.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/interfaces/IKQReservation.h"
#include "exec/notices/KQNotifications.h"
#include "exec/panel/PanelData.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystem.h"
#include "text/strings/PString.h"
#include <algorithm>

using namespace fq::jq::remoteobject;

// Returns whether runs of this kind need a parameter table.
static bool HasParamTable(KQTypes type) { return IsRunnableKQType(type) && type != kPolyKQ; }

KQExecutionInterface::KQExecutionInterface(Gexon* owner, KQTypes type, const Settings& settings, const JQContext* context, bool runsHere)
    : ISetKQRunState(uint32_t(reinterpret_cast<uintptr_t>(context)), runsHere), m_settings(settings)
{
    ownerKQ = owner;
    kqType = type;
}

DSHeader* KQExecutionInterface::Header() const { return dataBlock ? dataBlock->Header() : nullptr; }
// A clone counts as one instance even though its unit is reentrant.
bool KQExecutionInterface::HasOneInstance() const { return ExecUnits().IsCloneKQ(ownerKQ) || !IsReentrantKQ(); }
bool KQExecutionInterface::CloneListInstances() { return ExecUnits().CloneListInstances(ownerKQ); }

// -- State

bool KQExecutionInterface::CanReset() const
{
    const KQExecState state = GetKQExecState();
    if (HasOwnRun(state) || state == kKQSuspended || state == kKQRetrying || state == kKQResuming)
        return true;
    // A unit at rest has nothing to reset unless it runs freely. The data space's own flag is
    // asked as well, since it can be set before the unit's state has followed.
    return (IsAtRest(state) && freeRun) || (dataBlock && Header()->running);
}

bool KQExecutionInterface::IsKQPaused() const
{
    const KQExecState state = GetKQExecState();
    const bool goesOn = HasOwnRun(state) || state == kKQRetrying || state == kKQResuming;
    // The debugger is looked up only while a run goes on; in other states the null pointer makes
    // the answer false.
    IDebugger* const debugger = goesOn ? ExecUnits().GetDebugger(ownerKQ) : nullptr;
    return debugger && debugger->IsSingleStepping() && debugger->IsPaused();
}

// CheckCanGo answers kKQBadErr for as long as the first flag is set.
void KQExecutionInterface::SetCompiledBad() { SetFlag(kKQCompileBad | kKQChanged, true); }

void KQExecutionInterface::SetKQExecState(KQExecState state, bool notify)
{
    // Setting the present state again returns here, so it sends no message and notifies nobody.
    // Callers can therefore set a state without comparing first.
    const KQExecState old = GetKQExecState();
    if (old == state)
        return;
    const MirroredChange mirrored(this, kSetKQExecStatePrivate, {int32_t(state & (kKQRunning | kKQReserved | kKQActive | kKQIdle)), int32_t(old), notify});
    SetKQExecStatePrivate(state & (kKQRunning | kKQReserved | kKQActive | kKQIdle), notify);
    // The remote panel is told directly only if the mirrored message wasn't sent.
    if (!mirrored.IsSent())
        Component<IRemotePanel>::Get().SetRemoteKQState(dataBlock);
}

void KQExecutionInterface::SetKQExecStatePrivate(KQExecState state, bool notify)
{
    // The new state is stored before anybody hears of it, so an observer that calls GetKQExecState
    // already sees it; the old one is passed along. The editor is told even when notify is false.
    const KQExecState old = std::exchange(execState, state);
#ifdef __SANITIZE_ADDRESS__  // tests are built with it
    if (!MayFollow(old, state))
        DBG_REPORT(kDAbort, "A unit's state goes from " << int32_t(old) << " to " << int32_t(state));
#endif
    Component<IEditor>::Get().KQExecStateIsChanging(ownerKQ, state);
    if (notify)
        Notify_KQExecStateIsChanged(ownerKQ, old, state, 0);
}

void KQExecutionInterface::SetKQActive()
{
    Component<IEditor>::Get().FinishTransaction(ownerKQ);
    // Only the idle bit gives way. A unit that is reserved and idle becomes reserved and active,
    // so a reservation survives the start of a run.
    SetKQExecState((GetKQExecState() & ~kKQIdle) | kKQActive, true);
}

void KQExecutionInterface::SetKQIdle()
{
    ShrinkFPDCOData(dataBlock);
    const KQExecState state = GetKQExecState();
    // Such a unit must not look idle, because the next caller is already waiting for its turn.
    // With reservedCount 1, reserved and active becomes just reserved; with reservedCount 0 it
    // becomes reserved and idle.
    const bool isHeld = state & kKQReserved && reservedCount && HasOneInstance();  // by callers that reserved it during the run
    SetKQExecState((state & ~kKQActive) | (isHeld ? KQExecState{} : kKQIdle), true);
    // Sent even if the state didn't change above, and with the state from before the call.
    Notify_KQExecStateSetKQIdle(ownerKQ, state, 0);
    if (freeRun)
        SetKQFreeRun(false);
}

void KQExecutionInterface::SetKQFreeRun(bool on)
{
    const MirroredChange mirrored(this, kSetKQFreeRunPrivate, {on});
    SetKQFreeRunPrivate(on);
    if (!mirrored.IsSent())
        Component<IRemotePanel>::Get().SetRemoteKQState(dataBlock);
}

void KQExecutionInterface::SetKQFreeRunPrivate(bool on)
{
    freeRun = on;
    Notify_KQExecStateIsFreeRun(ownerKQ, on, 0);
}

void KQExecutionInterface::SetDSRunningFlagPrivate(uint8_t isRunning)
{
    // Sets the flag alone. The unit's state follows when UpdateRunningStatePrivate reads it.
    if (dataBlock)
        Header()->running = isRunning;
}

void KQExecutionInterface::SetSuspendOnCallPrivate(bool on)
{
    // The unit's flag is kept even without a data space; the header only holds a copy, which has
    // to be up to date before the recalculation below.
    SetFlag(kKQSuspendOnCall, on);
    if (!dataBlock)
        return;
    Header()->suspendOnCall = on;
    DSRecalcNeedsDebugCheck(Header());
}

// -- Reservation by callers

void KQExecutionInterface::SetSubKQNotReservable(bool on) { Change(kSetSubKQNotReservablePrivate, &ISetKQRunState::SetSubKQNotReservablePrivate, on); }
void KQExecutionInterface::IncDecReservedCount(int16_t delta) { Change(kIncDecReservedCountPrivate, &ISetKQRunState::IncDecReservedCountPrivate, delta); }
// The sum is formed as an int, so it can't overflow before it is clamped: 0 - 1 stays 0, and 32767
// + 1 stays 32767.
void KQExecutionInterface::IncDecReservedCountPrivate(int16_t delta) { reservedCount = int16_t(std::clamp(reservedCount + delta, 0, INT16_MAX)); }

// With running false a caller takes a reservation, which is counted. With running true the
// caller's run has arrived at a unit reserved earlier, so only the state is adapted and the count
// stays. Each counted call needs one KQIsReservedClear.
void KQExecutionInterface::KQIsReserved(bool running)
{
    // Lives until the function returns, so it spans the nested changes of state and count.
    const MirroredChange together(this, kSetKQReservedRTxID, false);
    const KQExecState old = GetKQExecState();
    const bool hasOneInstance = HasOneInstance();
    const bool dataSpaceRuns = dataBlock && Header()->running;
    KQExecState state = old;
    if (running && IsSubroutineKQ()) {
        // For a subroutine this is all that happens: no notice of a reservation follows.
        if (!dataSpaceRuns)
            SetKQExecState(state & ~kKQRunning, false);
        return;
    }
    if (running) {
        if (state == kKQSuspended && hasOneInstance)
            state = kKQResuming;
        if (!dataSpaceRuns)
            state &= ~kKQRunning;
    } else {
        constexpr int32_t kAllHeaps = 3;
        Component<IEditor>::Get().FinishTransaction(ownerKQ);
        Component<IEditor>::Get().EmptyText(ownerKQ, kAllHeaps);
        // A unit with one instance is no longer free once it is reserved, so idle becomes
        // reserved. A reentrant original keeps its idle bit and becomes idle and reserved, since
        // its callers needn't take turns.
        if (state != kKQSuspended && state != kKQRetrying && hasOneInstance)
            state &= ~kKQIdle;
        state |= kKQReserved;
        IncDecReservedCount(1);
    }
    // Silent, because KQIsReservedPrivate sends a notice of its own, with the state from before
    // the change.
    SetKQExecState(state, false);
    const MirroredChange mirrored(this, kKQIsReservedPrivate, {running, int32_t(old)});
    KQIsReservedPrivate(running, old);
    if (!mirrored.IsSent())
        Component<IRemotePanel>::Get().FPPDrawSetKQReserved(ownerKQ, running);
}

void KQExecutionInterface::KQIsReservedPrivate(bool running, KQExecState oldState) { Notify_KQExecStateReserved(ownerKQ, running, oldState, 0); }

void KQExecutionInterface::KQIsReservedClear()
{
    const MirroredChange together(this, kClearKQReservedRTxID, false);
    if (reservedCount)
        IncDecReservedCount(-1);
    // Only the last caller frees the unit: a count of 2 drops to 1 and the state stays. At 0,
    // SetKQIdle no longer sees a reservation and sets the idle bit, so reserved becomes reserved
    // and idle, and then idle. If the unit has a run of its own, the idle step is left out and
    // that run ends it later.
    if (!reservedCount) {
        if (!HasOwnRun(GetKQExecState()))
            SetKQIdle();
        SetKQExecState(GetKQExecState() & ~(kKQReserved | kKQRunning), false);
    }
    Change(kKQIsReservedClearPrivate, &ISetKQRunState::KQIsReservedClearPrivate);
}

void KQExecutionInterface::KQIsReservedClearPrivate() { Notify_KQExecStateClearReserved(ownerKQ, 0); }

void KQExecutionInterface::UpdateRunningState() { Change(kUpdateRunningStatePrivate, &ISetKQRunState::UpdateRunningStatePrivate); }

void KQExecutionInterface::UpdateRunningStatePrivate()
{
    const KQExecState state = GetKQExecState();
    // Suspended and retrying units are left out, or this update would overwrite a state that
    // Resume or Retry still has to act on.
    const bool isTaken = state & (kKQReserved | kKQRunning) && state != kKQSuspended && state != kKQRetrying;
    if (!isTaken)
        return;
    if (dataBlock && Header()->running)
        SetKQExecState(state | kKQRunning, true);
    else
        KQIsReserved(true);
}

// -- Running

static void LogRun(Gexon* unit)
{
    if (!GetSetting("numStatusItemsToLog"))
        return;
    uint8_t name[256], line[256];
    ExecUnits().DelimitedName(unit, name);
    PPrintf(line, "Running: %p (%s) %z", name, JQContextGetName(ExecUnits().GetKQContext(unit)), ExecUnits().GetKQPath(unit));
    Component<IJQMain>::Get().RecordStatusPStr(line);
}

MgErr KQExecutionInterface::Go()
{
    // An object that isn't the server can only pass the request on. kNoErr then means that the
    // request was sent, not that the unit has started.
    if (!IsServer())
        return ServerRef() && MirroredChange(this, kGoPrivate, {}).IsSent() ? kNoErr : kNoExecBehaviorErr;
    LogRun(ownerKQ);
    return GoPrivate();
}

MgErr KQExecutionInterface::GoPrivate()
{
    const bool isForReference = Component<IAppServerExec>::Get().DSHasKQRef(dataBlock);
    if (!IsRunnableKQType(kqType) || IsSubroutineKQ())
        return kWrongKQKindErr;  // hosts and clients may ask for any unit, and such a run would never end
    IEditor& editor = Component<IEditor>::Get();
    Component<IKQDataLog>::Get().MarkKQForKQDataLog(dataBlock);
    if (const MgErr err = LocalGoRights()) {
        DBG_REPORT(kDPrintf, "Failed to acquire the GoRights reply = " << err);
        return err;
    }
    constexpr int32_t kAllElements = -1;
    if (IsRunnableKQType(DSUnitKind(Header())) && !isForReference)
        editor.OpValueChange(dataBlock, kAllElements);
    if (editor.ErrWinIsShowing())
        editor.UpdateErrWin(nullptr);
    // LocalGoRights has made the unit active and reserved its callees by now. A new early return
    // between the two calls would leave them held, so it would have to undo that first.
    GoDS(dataBlock, m_settings.priority, 1);
    return kNoErr;
}

MgErr KQExecutionInterface::CheckCanGo() const
{
    const KQExecState state = GetKQExecState();
    // A function, so that the name is looked up only when a refusal is reported.
    const auto name = [this] {
        std::array<uint8_t, 256> text;
        ExecUnits().GetKQDebugString(ownerKQ, text.data());
        return text;
    };
    // Code that can't run would leave the unit active for ever, and procedures that it lacks would be called. It is
    // checked here again because a host may claim that the unit can run.
    if (!dataBlock || !Header()->procs || IsCompileBad() || ExecUnits().IsKQBad(ownerKQ))
        return kKQBadErr;
    // Refuses a second start while the unit is running or reserved.
    if (IsRunnableKQType(kqType) && IsTaken(state)) {
        DBG_REPORT(kDPrintf, "LocalGoRights: " << DbgFmtPStr(name().data()) << " can not be run. eState=" << DbgFmtHex(state));
        return kWrongStateErr;
    }
    // Comes after the check of the state, so that a refused start doesn't prepare log paths for a
    // unit already in use.
    if (Component<IKQDataLog>::Get().PrepareAllLogPathsForRun(ownerKQ, HasParamTable(kqType)))
        return kArgErr;
    if (HasParamTable(kqType) && !Header()->paramTable) {
        DBG_REPORT(kDWarn, DbgFmtPStr(name().data()) << " was trying to execute when it had not been compiled correctly");
        return kWrongStateErr;
    }
    return kNoErr;
}

MgErr KQExecutionInterface::LocalGoRights()
{
    if (ExecUnits().GetFlags6(ownerKQ) & kKQBeingDisposedOf)
        return kWrongStateErr;  // its disposal has already waited for the end of the last run
    IAppServerExec& server = Component<IAppServerExec>::Get();
    if (server.DSHasKQRef(dataBlock))
        return server.KqroLocalGoRights(ownerKQ, dataBlock);
    if (const MgErr err = CheckCanGo())
        return err;
    // The last test before the state changes. Up to here a failure needs no undoing; from
    // SetKQActive on it has to go through GiveUpRun.
    if (!Component<IKQReservation>::Get().HasMemory())
        return kMemErr;
    SetKQActive();
    const GettingReady ready({.run = dataBlock});
    if (IsRunnableKQType(kqType))
        PrepareHierarchy();
    // PrepareHierarchy returns nothing, so what went wrong during it is read from the object that
    // was set up before it.
    MgErr err = ready.Error();
    if (!err)
        err = StartThreadsForUsedPriorities(kSubroutinePriority);
    if (err)
        GiveUpRun();
    return err;
}

// Undoes the preparation of a run that couldn't be started.
void KQExecutionInterface::GiveUpRun()
{
    // Such a unit skipped PrepareHierarchy, so only SetKQActive has to be undone.
    if (!IsRunnableKQType(kqType))
        return SetKQIdle();
    IKQReservation& reservation = Component<IKQReservation>::Get();
    // The mark covers both releases and the change to idle between them. KQReservable comes last,
    // so the unit is offered to callers again only after its own reservations are gone.
    ExecUnits().SetKQWasActive(ownerKQ, true);
    reservation.ReserveUnreserveDS(dataBlock, false);
    SetKQIdle();
    reservation.ReserveUnreserveSubKQsOfKQ(ownerKQ, false);
    ExecUnits().SetKQWasActive(ownerKQ, false);
    reservation.KQReservable(ownerKQ);
}

void KQExecutionInterface::PrepareHierarchy()
{
    DSHeader* const header = Header();
    // Null for a kPolyKQ, which CheckCanGo lets pass without a table.
    if (header->paramTable)
        header->paramTable->flags = 0;
    header->prefEClass = int8_t(m_settings.prefExecSystem);
    header->priority = uint8_t(m_settings.priority);
    AdjustPriority();
    IKQReservation& reservation = Component<IKQReservation>::Get();
    // Closes the unit to callers before it reserves its own data space and callees. GiveUpRun
    // lifts this again.
    reservation.KQNotReservable(ownerKQ);
    reservation.ReserveUnreserveDS(dataBlock, true);
    reservation.ReserveUnreserveSubKQsOfKQ(ownerKQ, true);
}

// Returns false if the unit isn't suspended, or no longer is. Then its element may be queued already, and must not be
// linked in again.
bool KQExecutionInterface::EndSuspension()
{
    if (!dataBlock)
        return false;
    // Reads and clears the mark under one hold of the lock. If two calls find resume at 1, the
    // first gets true and the second false, so the element is queued once.
    const ThMutexHolder holder(Header()->entry.rights);
    return std::exchange(Header()->resume, 0);
}

// Sets the next state if the unit is still marked as suspended. When a run is resumed locally its state is set
// before; a host only says what to do.
static void LeaveSuspendedState(KQExecutionInterface* unit, KQExecState next)
{
    if (unit->GetKQExecState() == kKQSuspended)
        unit->SetKQExecState(next, true);
}

void KQExecutionInterface::Requeue(OrNull<QElement*> clump, const char* reportWithout)
{
    if (!clump) {
        DBG_REPORT(kDWarn, reportWithout);
        return;
    }
    // Has to be done before EnQRunQ, because a queued element may be picked up by a thread at
    // once.
    clump->shortCount = 0;
    clump->link = nullptr;
    clump->state = kQEIdle;
    EnQRunQ(clump);
}

void KQExecutionInterface::Resume() { Change(kResumePrivate, &ISetKQRunState::ResumePrivate); }
void KQExecutionInterface::Retry() { Change(kRetryPrivate, &ISetKQRunState::RetryPrivate); }
void KQExecutionInterface::ResumePrivate()
{
    if (!EndSuspension())
        return;
    // The state changes before the element is queued, so the continued run doesn't find its unit
    // still suspended.
    LeaveSuspendedState(this, kKQResuming);
    ShrinkFPDCOData(dataBlock);
    Requeue(CodeResumeMsg(dataBlock), "CodeResumeMsg returned NULL");
}
void KQExecutionInterface::RetryPrivate()
{
    if (!EndSuspension())
        return;
    LeaveSuspendedState(this, kKQRetrying);
    Requeue(CodeRetryMsg(dataBlock), "CodeRetryMsg returned NULL");
}

void KQExecutionInterface::CallCleanupProcs() { Change(kCallCleanupProcsPrivate, &ISetKQRunState::CallCleanupProcsPrivate); }
void KQExecutionInterface::CallResetCleanupProcs() { Change(kCallResetCleanupProcsPrivate, &ISetKQRunState::CallResetCleanupProcsPrivate); }
// Without a data space, the procedures of all units would be called.
void KQExecutionInterface::CallCleanupProcsPrivate()
{
    if (dataBlock)
        CallCleanupProcsNow(dataBlock);
}
void KQExecutionInterface::CallResetCleanupProcsPrivate()
{
    if (dataBlock)
        CallResetCleanupProcsNow(dataBlock);
}

// -- Panel

void KQExecutionInterface::SetDSFPHeapStatus(bool panelPresent, Recording recording)
{
    if (!dataBlock)
        return;
    const MirroredChange together(this, kSetDSFPHeapStatusRTxID, panelPresent);
    for (int32_t i = 0; i < Header()->fpElementCount; i++)
        ApplyFPDCODisplayValMasks(dataBlock, i);
    Change(kSetDSFPHeapStatusPrivate, &ISetKQRunState::SetDSFPHeapStatusPrivate, panelPresent, recording == Recording::kOn);
}

void KQExecutionInterface::SetDSFPHeapStatusPrivate(bool panelPresent, bool record)
{
    DSHeader* const header = Header();
    if (!header)
        return;
    DSSetFPHeapState(dataBlock, panelPresent);
    // For an original unit the argument is replaced by what the unit itself needs; only a clone
    // goes by the caller's wish.
    if (!ExecUnits().IsCloneKQ(ownerKQ))
        record = ExecUnits().KQNeedsDSRecording(ownerKQ);
    // Both fields must be set before the recalculation reads the header. Without a panel,
    // recording alone is enough to turn them on.
    header->panelUpdateLatch = header->wantsNewValues = panelPresent || record;
    DSRecalcNeedsDebugCheck(header);
}

void KQExecutionInterface::FPDCOOpFlagsSet(int32_t element, uint32_t noticeFlagsToSet, uint32_t noticeFlagsToClear)
{
    Change(kFPDCOOpFlagsSetPrivate, &ISetKQRunState::FPDCOOpFlagsSetPrivate, element, noticeFlagsToSet, noticeFlagsToClear);
}

void KQExecutionInterface::FPDCOOpFlagsSetPrivate(int32_t index, uint32_t noticeFlagsToSet, uint32_t noticeFlagsToClear)
{
    FPDCOInfoTableEntry* const element = dataBlock ? DSFPElement(Header(), index) : nullptr;
    if (!element)
        return;
    uint8_t& flags = DSFPStatus(Header(), element)->noticeFlags;
    // A bit in both masks ends up set: flags 0110, clearing 0010 and setting 0011, give 0100 and
    // then 0111. Only the low eight bits are kept.
    flags = uint8_t((flags & ~noticeFlagsToClear) | noticeFlagsToSet);
}

void KQExecutionInterface::SetDSWindowStatus(bool open) { Change(kSetDSWindowStatusPrivate, &ISetKQRunState::SetDSWindowStatusPrivate, open); }
void KQExecutionInterface::SetDSWindowStatusPrivate(bool open)
{
    if (dataBlock)
        Component<IEditor>::Get().SetDataSpaceWindowStatus(dataBlock, open);
}

void KQExecutionInterface::OpValueUpdate(int32_t elementOrAll, Bool32 force)
{
    Change(kOpValueUpdatePrivate, &ISetKQRunState::OpValueUpdatePrivate, elementOrAll, force);
}


void KQExecutionInterface::OpValueUpdatePrivate(int32_t elementOrAll, Bool32 force)
{
    Component<IEditor>::Get().FPHeapOpValueUpdatePrivateCore(ownerKQ, elementOrAll, force);
}

void KQExecutionInterface::SetDefaultVal(int32_t elementOrAll, Bool32 toDefault)
{
    IRemotePanel& panel = Component<IRemotePanel>::Get();
    if (panel.RemoteController(ownerKQ))
        panel.FPPCodeSetAllDfltMsg(dataBlock, toDefault);
    else
        Change(kSetDefaultValPrivate, &ISetKQRunState::SetDefaultValPrivate, elementOrAll, toDefault);
}

void KQExecutionInterface::SetDefaultValPrivate(int32_t elementOrAll, Bool32 toDefault)
{
    if (!dataBlock)
        return;
    // -1 means all elements, while 3 addresses element 3 alone.
    const MgErr err = elementOrAll == -1 ? CodeSetAllDfltsMsg(dataBlock, toDefault) : CodeDCODfltMsg(dataBlock, elementOrAll, toDefault);
    (void)err;  // a unit without such code has no defaults
}

void KQExecutionInterface::SignalFPActivity() { Change(kSignalFPActivityPrivate, &ISetKQRunState::SignalFPActivityPrivate); }
void KQExecutionInterface::SignalFPActivityPrivate()
{
    // Clones have occurrences of their own, so the whole chain is walked. Without a data space the
    // loop ends at once.
    for (DataSpace* dataSpace = dataBlock; dataSpace; dataSpace = dataSpace->Header()->nextClone)
        Occur(uint32_t(dataSpace->Header()->panelActivity));
}
