#include "exec/running/DefaultExecBehavior.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/Temporarily.h"
#include "core/threads/ThMutex.h"
#include "exec/calls/CallChain.h"
#include "exec/calls/ResetList.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/InvariantCode.h"
#include "context/KQTypes.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystem.h"

static IEditor& Editor() { return Component<IEditor>::Get(); }
static IAppServerExec& Server() { return Component<IAppServerExec>::Get(); }

// Writes the name of a unit into a message.
class DebugName {
public:
    explicit DebugName(OrNull<const Gexon*> unit) { ExecUnits().GetKQDebugString(unit, m_text); }
    operator DbgFmtPStr() const { return DbgFmtPStr(m_text); }

private:
    uint8_t m_text[256];
};

// Returns the data space that a person is looking at, if there is one.
static DataSpace* CurrentDS(const IKQExecutionState* state)
{
    DataSpace* const shown = Editor().CurrentDS(state->OwnerKQ());
    return shown ? shown : state->DataBlock();
}

TargetExecBehavior* NewDefaultExecBehavior() { return new (std::nothrow) DefaultExecBehavior; }

// -- Run

MgErr DefaultExecBehavior::CanDoRunCommand(IKQExecutionState* state)
{
    Gexon* const unit = state->OwnerKQ();
    const KQExecState now = state->GetKQExecState();
    if (IsTaken(now) && now != kKQSuspended) {
        DBG_REPORT(kDPrintf, "DoRunCommand: " << DebugName(unit) << " can not be run. eState=" << DbgFmtHex(now));
        return kWrongStateErr;
    }
    if (ExecUnits().GetInstrState(unit) & kKQNoPatching)
        return kWrongStateErr;
    if (state->IsSubroutineKQ() && now != kKQBad)
        return kWrongKQKindErr;
    Editor().PrepareForRun(unit);
    if (state->GetKQExecState() != kKQBad)
        return kNoErr;
    Editor().ShowErrsForBadKQ(unit);
    return kKQBadErr;
}

MgErr DefaultExecBehavior::DoRunCommand(IKQExecutionState* state, Bool32 retrySuspended, Bool32 flushAutoSaves)
{
    if (Server().DSHasKQRef(state->DataBlock()))
        return Server().KqroDoRunCommand(state->DataBlock());
    if (const MgErr err = CanDoRunCommand(state))
        return err;
    Gexon* const unit = state->OwnerKQ();
    const KQExecState now = state->GetKQExecState();
    if (IsAtRest(now)) {
        if (flushAutoSaves)
            Editor().FlushPendingAutoSaves(unit);
        return IsRunnableKQType(state->KQType()) ? Go(state->DataBlock()) : kWrongKQKindErr;
    }
    if (now == kKQSuspended && retrySuspended)
        return Retry(state), kNoErr;
    if (now != kKQSuspended)
        DBG_REPORT(kDPrintf, "DoRunCommand: " << DebugName(unit) << " unknown eState=" << DbgFmtHex(now));
    return kWrongStateErr;
}

MgErr DefaultExecBehavior::DoFreeRunCommand(IKQExecutionState* state, int32_t)
{
    Gexon* const unit = state->OwnerKQ();
    const KQExecState now = state->GetKQExecState();
    const bool isSuspended = now == kKQSuspended;
    if (now == kKQBad || now == kKQReserved || (isSuspended && Editor().HasIndErr(unit)) ||
        (!isSuspended && !state->GetKQFreeRun() && Editor().HasCtrlErr(unit)))
        return kNoErr;
    if (HasOwnRun(now)) {
        state->SetKQFreeRun(!state->GetKQFreeRun());
        return kNoErr;
    }
    if (IsAtRest(now)) {
        Editor().FlushPendingAutoSaves(unit);
        state->SetKQFreeRun(true);
        const MgErr err = Go(state->DataBlock());
        if (err)
            state->SetKQFreeRun(false);
        return err;
    }
    if (state->GetKQFreeRun())
        state->SetKQFreeRun(false);
    if (isSuspended)
        Resume(state);
    else if (now == kKQRetrying)
        return ResetKQ(state->DataBlock(), 0);
    return kNoErr;
}

static void ShowStart(IKQExecutionState* state, DataSpace* dataSpace)
{
    constexpr int32_t kPanel = 2;
    Gexon* const unit = state->OwnerKQ();
    Editor().EmptySelection(unit, kPanel);
    if (CurrentDS(state) == dataSpace)
        Editor().FPHeapOpValueUpdate(unit, false);
    else
        DBG_REPORT(kDWarn, "curDS!=ds!!");
    if (ExecUnits().HasClearIndMask(unit))
        Editor().ClearIndicators(unit);
}

MgErr DefaultExecBehavior::Go(OrNull<DataSpace*> dataSpace)
{
    DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    IKQExecutionState* const state = header ? DSExecutionState(header) : nullptr;
    if (!state)
        return kKQBadErr;
    if (IsRunnableKQType(DSUnitKind(header)) && !Server().DSHasKQRef(dataSpace))
        ShowStart(state, dataSpace);
    DSCheckDataBlock(header);
    return state->Go();
}

// Returns the execution state of the data space that is shown.
static IKQExecutionState* StateOfCurrentDS(const IKQExecutionState* state)
{
    DSHeader* const header = CurrentDS(state)->Header();
    DSCheckDataBlock(header);
    return DSExecutionState(header);
}

void DefaultExecBehavior::Resume(IKQExecutionState* state)
{
    state->SetKQResuming();
    StateOfCurrentDS(state)->Resume();
}

void DefaultExecBehavior::Retry(IKQExecutionState* state)
{
    constexpr int32_t kAllElements = -1;
    state->SetKQRetrying();
    if (IsRunnableKQType(state->KQType()))
        Editor().OpValueChange(state->DataBlock(), kAllElements);
    StateOfCurrentDS(state)->Retry();
}

MgErr DefaultExecBehavior::DoPauseCommand(IKQExecutionState* state)
{
    constexpr int32_t kPanel = 2;
    IDebugger* const debugger = ExecUnits().GetDebugger(state->OwnerKQ());
    if (!debugger)
        return kNotSupportedErr;
    if (debugger->IsPaused()) {
        Editor().EmptySelection(state->OwnerKQ(), kPanel);
        debugger->SetKQOn();
    } else {
        debugger->SetKQPaused();
    }
    return kNoErr;
}

// -- Reset

MgErr DefaultExecBehavior::DoResetCommand(IKQExecutionState* state, uint8_t) { return ResetTopLevelExecKQDS(state, CurrentDS(state)); }

MgErr DefaultExecBehavior::ResetTopLevelExecKQDS(IKQExecutionState* state, OrNull<DataSpace*> dataSpace)
{
    DataSpace* target = dataSpace ? FindTopLevelDataSpace(dataSpace, true, nullptr) : nullptr;
    if (!target && dataSpace && dataSpace == state->DataBlock() && (state->GetKQFreeRun() || dataSpace->Header()->goElement.state ||
                                                                    dataSpace->Header()->invariantRunning || GettingReady::IsRun(dataSpace)))
        target = dataSpace;
    return target ? ResetKQ(target, 0) : kNoErr;
}

MgErr DefaultExecBehavior::ResetKQ(DataSpace* dataSpace, Bool32 wait)
{
    DSHeader* const header = dataSpace->Header();
    const KQExecState state = GetKQExecState(header);
    if (!HasOwnRun(state) && state != kKQRetrying && !Server().IsKqroReentrantTargetRunning(dataSpace) && !header->invariantRunning)
        return kWrongStateErr;
    if (IDebugger* const debugger = ExecUnits().GetDebugger(header->unit); debugger && debugger->IsHiliting())
        Editor().HInvalPanel(header->unit);
    if (DSUnitKind(header) == kPxCallerKQ)
        ExecUnits().ResetPxCaller(dataSpace);
    else
        Reset(dataSpace, wait);
    return kNoErr;
}

namespace {

// Makes every execution thread check whether its clump has been reset, until the end of the scope.
class ResetAwareness {
public:
    ResetAwareness() : m_was(TurnOnResetAware()) {}
    ~ResetAwareness()
    {
        if (!m_was)
            TurnOffResetAware();
    }
    ResetAwareness(const ResetAwareness&) = delete;
    ResetAwareness& operator=(const ResetAwareness&) = delete;

private:
    const int32_t m_was;
};

}  // namespace

static bool OwnElementsRun(DSHeader* header, bool alsoInvariant)
{
    const ThMutexHolder holder(header->entry.rights);
    return header->goElement.state || (alsoInvariant && header->invariantElement.state);
}

// Returns whether a part of the data space has to be stopped.
static bool HasToStop(DataSpace* dataSpace, int32_t wait)
{
    DSHeader* const header = dataSpace->Header();
    const KQExecState state = GetKQExecState(header);
    if (Server().DSHasKQRef(dataSpace)) {
        if (!OwnElementsRun(header, false))
            return false;
        DBG_REPORT(kDPrintf, "Reset: " << DebugName(header->unit) << " (ds=" << DbgFmtPtr(dataSpace) << ") wait=" << DbgFmtHex(uint32_t(wait)) << " ");
        return true;
    }
    if (state == kKQRetrying)
        return true;
    if (HasOwnRun(state) || Component<IProbeRuntime>::Get().IsSmartProbe(header->unit) || DSUnitKind(header) == kPxCallerKQ ||
        (state == kKQReserved && header->invariantRunning)) {
        if (OwnElementsRun(header, false))
            return true;
        if (IKQExecutionState* const execution = DSExecutionState(header))  // a run is just about to start
            execution->SetKQFreeRun(false);
        return OwnElementsRun(header, true);
    }
    if (!IsAtRest(state))
        DBG_REPORT(kDWarn, "unexpected eState in reset");
    return header->invariantRunning || OwnElementsRun(header, false);  // ask the elements, because a host may report the unit as idle
}

static void WaitForReset(DataSpace* dataSpace, uint32_t since)
{
    static bool isWaiting;  // used by the main thread only; its message loop may begin other resets, which end before this one
    if (isWaiting)
        DBG_REPORT(kDPrintf, "Doing a recursive WaitReset for " << DebugName(dataSpace->Header()->unit) << " (ds=" << DbgFmtPtr(dataSpace) << ")");
    const Temporarily waiting(&isWaiting, true);
    WaitForResets(dataSpace, since);
}

// Marks what has to be stopped, and returns false if there is nothing. No event is handled between looking and
// marking, as it could end the run or start another.
static bool MarkElements(DataSpace* dataSpace, int32_t wait)
{
    const ResetAwareness awareness;
    if (!HasToStop(dataSpace, wait))
        return false;
    DSHeader* const header = dataSpace->Header();
    CodeResetMsg(dataSpace, &header->goElement);
    CodeResetMsg(dataSpace, &header->invariantElement);
    GettingReady::StopAllThatNeed(dataSpace);
    RequestResetBreakOut();
    return true;
}

// Returns whether unit and data space still exist: both may have been deleted during a wait.
static bool HasDataSpace(OrNull<const Gexon*> unit, OrNull<const IKQExecutionState*> state, const DataSpace* dataSpace)
{
    if (!ExecUnits().IsValidKQ(unit))
        return false;
    DataSpace* each = state ? state->DataBlock() : nullptr;
    while (each && each != dataSpace)
        each = each->Header()->nextClone;
    return each;
}

void DefaultExecBehavior::Reset(DataSpace* dataSpace, Bool32 wait)
{
    GettingReady::StopRun(dataSpace);
    Gexon* const unit = dataSpace->Header()->unit;
    const IKQExecutionState* const state = DSExecutionState(dataSpace->Header());
    const uint32_t since = LastReset();
    if (!MarkElements(dataSpace, wait))
        return;
    if (!ProcessResetDataSpaces() && wait)
        WaitForReset(dataSpace, since);
    if (!HasDataSpace(unit, state, dataSpace))
        return;
    if (IDebugger* const debugger = ExecUnits().IsKQPaused(unit) ? ExecUnits().GetDebugger(unit) : nullptr)
        debugger->SetKQOn();
    Component<IRTProtocol>::Get().RJQSendAppState(dataSpace);
}

// -- What differs by target

MgErr DefaultExecBehavior::ForceCompile(Gexon* unit, int32_t)
{
    Editor().ForceCompile(unit);
    return kNoErr;
}

JQTarget* DefaultExecBehavior::GetJQTarget() { return m_context ? m_context->GetJQTarget() : nullptr; }
FPObserver* DefaultExecBehavior::GenerateLocalFPObserver(Gexon*) { return Component<IRemotePanel>::Get().NewLocalFPObserver(); }
int32_t DefaultExecBehavior::GetStateButton(int32_t unused, int32_t unused2) { return Editor().GetStateButton(unused, unused2); }
