/*
 * Controls the debugging of one unit: holds and releases clumps, changes marks, finds callers, and
 * undoes everything when the last observer leaves. Most changes go through Commit, which sends a
 * DebugMethod to the observers, or calls the same function of m_state directly if that fails or
 * nobody observes. A clump that stops arrives in HandleSingleNodeExecEvent and stays in the list
 * of m_state until Fire or a cleanup releases it. KeepOwnState must run before debugging alters
 * the unit's flags, because LetGo later restores the unit from that copy.
 */
#include "debugger/KQDebugger.h"
#include "components/IProbeRuntime.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "debugger/DebugMethods.h"
#include "debugger/DebuggerEvent.h"
#include "debugger/NodeEvents.h"
#include "exec/calls/Callers.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "units/Gexon.h"
#include "units/KQReservation.h"
#include <utility>

using namespace fq::jq::remoteobject;

KQDebugger::KQDebugger(Gexon* unit, JQContext* context, bool isServer, OrNull<const KQDebugger*> model)
    : KQStepping(unit), m_state(unit, uint32_t(reinterpret_cast<uintptr_t>(context)), isServer, model ? &model->m_state : nullptr)
{
    if (!unit)
        DBG_REPORT(kDAbort, "missing kq");
}

// Makes a change and tells the observers. The change is made even if there is no memory for the message: the observers are then
// disconnected. Without observers no memory is needed.
template <class Change> void KQDebugger::Commit(DebugMethodID id, std::initializer_list<int32_t> words, Change change)
{
    // CommitMethod also carries the change out here, hence the return on success: calling `change`
    // as well would apply it twice. CommitMethod deals with transaction errors itself, so an error
    // at this point means that something threw, such as the allocation of the words.
    if (m_state.IsObserved()) {
        const MgErr err = CodeOf([&] { m_state.CommitMethod(DebugMethod(id, DebugMethod::Words(words))); });
        if (!err)
            return;
        DBG_REPORT(kDWarn, "The observers of a debugger weren't notified of a change, error " << err);
        m_state.MirrorsMissChange(err);
    }
    Surely([&] { change(); });
}

void KQDebugger::ChangeDebugState(DebugStateBits bits, bool on)
{
    Commit(kChangeDebugState, {int32_t(bits), on}, [&] { m_state.ChangeDebugState(bits, on); });
}

void KQDebugger::ChangeUserBreakPoints(int32_t nodeOrAll, NodeDebugFlags flags, bool on)
{
    Commit(kChangeUserBreakPoints, {nodeOrAll, flags, on}, [&] { m_state.ChangeUserBreakPoints(nodeOrAll, flags, on); });
}

// -- A clump is held

static void ShowWires(DSHeader* header, const PendingNode& node)
{
    Component<IRTProtocol>::Get().UpdateAutoProbeVal(header, node.firstProbe, node.probeCount);
    Component<IRemotePanel>::Get().UpdateAutoProbeVal(header, node.firstProbe, node.probeCount);
}

// Puts a clump on hold and reports it. The hold, the pause and the reports are grouped in one
// transaction. If the clump can't be held, it continues at once and nothing is reported.
void KQDebugger::HandleSingleNodeExecEvent(const CountedPtr<PendingNode>& node, bool stops, Bool32 breaks)
{
    const AutoTransaction transaction(Transactions(), kExecDebugEventRTxID);
    // The values of wires are refreshed only for highlighted nodes. A failure here doesn't keep
    // the clump from being held.
    if (DSHeader* const header = node->nodeFlags & kNodeHilite ? ExecUnits().GetDSHeader(m_unit) : nullptr)
        Surely([&] { ShowWires(header, *node); });
    // The method is built first, so that a failed allocation leaves nothing expected.
    // ExpectElement has to precede the commit, since EnQPendingNode drops a clump that isn't
    // expected in the engine where the unit runs.
    if (CodeOf([&] {
            const DebugMethod hold(node);
            m_state.ExpectElement(node->qeIndex);
            m_state.CommitMethod(hold);
        })) {
        // Withdraws the expectation. Otherwise a pending node that is sent later for this clump
        // would be accepted although the clump has gone on.
        m_state.DontExpect(node->qeIndex);
        FireElement(m_unit, node->qeIndex);  // without memory the clump can't be held
        return;
    }
    // A clump may be held without stopping the unit, for instance just for highlighting; then
    // neither the pause nor the step state changes.
    if (stops) {
        if (breaks)
            SetKQPaused();
        else
            KQUpdateSStepMask(true);
        Commit(kShowBreakNodeIdx, {node->node, node->step}, [&] { m_state.ShowBreakNodeIdx(node->node, node->step); });
    }
    Commit(kStartHiliting, {node->codeNode}, [&] { m_state.StartHiliting(node->codeNode); });
}

void KQDebugger::SingleNodeExecEvent(const SingleNodeExecRec& event) { HandOverNode(event); }

// Lets held clumps continue: all of them, or for a single node only the first in the list. If
// clumps 10, 11 and 12 are held at nodes 4, 7 and 4, Fire(4) releases clump 10, and clump 12 waits
// for another call.
void KQDebugger::Fire(int32_t nodeOrAll)
{
    const auto collect = [&] {
        std::vector<int32_t> elements;
        for (const PendingNode* const held : m_state.GetPendingNodes())
            if (nodeOrAll == kAllNodes || (held->nodeToReport == nodeOrAll && elements.empty()))
                elements.push_back(held->qeIndex);
        return elements;
    };
    if (nodeOrAll == kAllNodes)
        FireNodesOf(m_unit);  // called first: clumps that are released further down may stop again
    // The list is collected inside CodeOf because copying the held nodes and growing the vector
    // may throw.
    const MgErr err = CodeOf([&] { m_state.CommitMethod(DebugMethod(kFire, collect())); });
    if (err)
        m_state.MirrorsMissChange(err);
    // After an error the clump is released by a way that needs no memory. The observers have been
    // disconnected by then, so they don't keep an outdated list.
    if (nodeOrAll != kAllNodes) {
        if (err)
            (void)m_state.ClearFirstPendingNode(nodeOrAll);
        return;
    }
    // Also releases clumps that were added after the list was collected. ClearPendingQueue doesn't
    // tell observers, so it must not run while there are any that still follow the changes.
    if (err || !m_state.IsObserved())
        m_state.ClearPendingQueue();
    Raise(DbgEvent_LastPendingNodeFired(m_unit));
}

// -- Marks

void KQDebugger::HiliteOff()
{
    // Ends highlighting. During single-stepping only the flag and the marks are removed; the event
    // and StopStep are left out, so that the step isn't cut short.
    if (!IsHiliting())
        return;
    const bool goesOn = !IsSingleStepping();
    ChangeDebugState(kDebugHiliting, false);
    ChgDSNodeDBGFlagsFlags(kAllNodes, kNodeHilite, false);
    if (!goesOn)
        return;
    Raise(DbgEvent_HiliteOff(m_unit));
    StopStep();
}

// Removes each flag in a call of its own, since only changes of a single flag are passed on to the clones.
int32_t KQDebugger::RemoveBreakPoints()
{
    // Without a data space the count is 0, but the marks are still removed by the two calls that
    // follow.
    DSHeader* const header = ExecUnits().GetDSHeader(m_unit);
    const int32_t count = header ? TheDebuggee().RemoveBreakPoints(header) : 0;
    ChgDSNodeDBGFlagsFlags(kAllNodes, kNodeSignalBreak, false);
    ChgDSNodeDBGFlagsFlags(kAllNodes, kNodeBreak, false);
    return count;
}

// Asks for kNodeBreak alone, so a node that has just kNodeSignalBreak yields false. CountNodes
// includes number 0: with five nodes it returns 6, and 5 is the highest number that isn't
// reported.
bool KQDebugger::HasNodeBreakPoint(int32_t node) const
{
    if (node >= m_state.CountNodes())
        DBG_REPORT(kDWarn, "idx >= m_nNodes");
    return m_state.HasMark(node, kNodeBreak);
}

// Adds this unit's breakpoints to those of the clone, which keeps its own because `replace` is
// false. Does nothing if the clone has no KQDebugger.
void KQDebugger::CopyHiliteTableInfo(DSHeader* clone) const
{
    if (auto* const debugger = dynamic_cast<KQDebugger*>(clone->unit->GetDebugger()))
        (void)debugger->MergeBreakPoints(*this, false, nullptr);
}

// Goes straight to the debuggee rather than through Commit, so observers aren't told. Without a
// data space it has no effect.
void KQDebugger::PrimeNodes(int32_t firstNodeOrAll, int32_t count)
{
    if (DSHeader* const header = ExecUnits().GetDSHeader(m_unit))
        TheDebuggee().PrimeNodes(header, firstNodeOrAll, count);
}

void KQDebugger::PrimeQElements(const std::set<int32_t>& clumpIndexes)
{
    if (DSHeader* const header = ExecUnits().GetDSHeader(m_unit))
        TheDebuggee().PrimeQElements(header, clumpIndexes);
}

// Clumps may still be held when this returns true, as long as none of them has kNodeHilite.
bool KQDebugger::IsHiliteQueueEmpty() const
{
    // GetExecHiliteNode returns false for a null pointer, so it needs a real variable even though
    // the value isn't used.
    int32_t node;
    return !m_state.GetExecHiliteNode(&node);
}

// -- Callers

void KQDebugger::SetTmpBreakPtAtCallerNIdx()
{
    Commit(kSetTmpBreakPtAtCallerNIdx, {}, [&] { m_state.SetTmpBreakPtAtCallerNIdx(); });
}

void KQDebugger::SetOpenFPWhenSteppedIn(int32_t node)
{
    Commit(kSetOpenFPWhenSteppedIn, {node}, [&] { m_state.SetOpenFPWhenSteppedIn(node); });
}

void KQDebugger::SubKQCall(bool entering, int32_t callerNodeOrNone, uint32_t callerServerKQIDOrNone)
{
    // The ID travels as a signed word; the conversion keeps its bits. When `entering` is false,
    // m_state forgets the caller, and LastReportedCallerNIdx then returns false.
    Commit(kSubKQCall, {entering, callerNodeOrNone, int32_t(callerServerKQIDOrNone)}, [&] { m_state.SubKQCall(entering, callerNodeOrNone, int32_t(callerServerKQIDOrNone)); });
}

// Lets callers pass null for a result they don't want.
template <class T> static void Store(T* out, T value)
{
    if (out)
        *out = value;
}

static Gexon* UnitOf(int32_t serverID, const Gexon* neighbour) { return ExecUnits().FindFromServerKQID(serverID, neighbour->GetContext()); }

// Leaves both results untouched if the ID led to no unit.
static bool StoreCaller(OrNull<Gexon*> caller, int32_t callerNode, OrNull<Gexon**> unit, OrNull<int32_t*> node)
{
    if (!caller)
        return false;
    Store(unit, caller);
    Store(node, callerNode);
    return true;
}

bool KQDebugger::GetPendingNodeIdx(OrNull<int32_t*> nodeToReport, OrNull<int32_t*> nodeToShow) const
{
    // The counted pointer keeps the node alive after m_state has released its lock, even if
    // another thread removes it from the list meanwhile.
    const CountedPtr<PendingNode> first = m_state.FirstPendingNode();
    if (!first)
        return false;
    Store(nodeToReport, first->nodeToReport);
    Store(nodeToShow, first->nodeToShow);
    return true;
}

// Uses the caller recorded in the first held node, while LastReportedCallerNIdx uses the one from
// the latest SubKQCall.
bool KQDebugger::GetCallerNIdx(OrNull<Gexon**> unit, OrNull<int32_t*> node) const
{
    const CountedPtr<PendingNode> first = m_state.FirstPendingNode();
    return first && StoreCaller(UnitOf(first->callerID, m_unit), first->callerNode, unit, node);
}

// Appends to both vectors without clearing them. An ID that leads to no unit still adds an entry,
// with null as the unit, so that equal indexes in the two vectors belong together.
void KQDebugger::GetKQCallStack(std::vector<Gexon*>& callers, std::vector<int32_t>& nodes) const
{
    const CountedPtr<PendingNode> first = m_state.FirstPendingNode();
    if (!first)
        return;
    for (const auto& [id, node] : first->callers) {
        callers.push_back(UnitOf(int32_t(id), m_unit));
        nodes.push_back(node);
    }
}

bool KQDebugger::LastReportedCallerNIdx(OrNull<Gexon**> unit, OrNull<int32_t*> node) const
{
    int32_t callerID, callerNode;
    // The order matters: GetLastCaller has to fill in the two variables before UnitOf uses them.
    // It returns false if either is 0.
    return m_state.GetLastCaller(&callerID, &callerNode) && StoreCaller(UnitOf(callerID, m_unit), callerNode, unit, node);
}

// -- Observers

void KQDebugger::SetServerRef(uint32_t refOrNone)
{
    // Only a change from one server to another is reported, such as 5 to 7. Setting a first
    // reference or clearing it with 0 is normal.
    if (refOrNone && GetServerRef() && refOrNone != GetServerRef())
        DBG_REPORT(kDWarn, "ServerRef Mismatch");
    m_state.SetServerRef(refOrNone);
}

static KQDebugger* DebuggerOf(const Gexon* unit) { return dynamic_cast<KQDebugger*>(unit->m_debugger.Get()); }

// Removes the breakpoints, unless the unit is observed, or the original whose breakpoints a clone has.
void KQDebugger::ForgetBreakPoints()
{
    const KQDebugger* const original = m_unit->IsClone() ? DebuggerOf(m_unit->GetOriginal()) : nullptr;
    if (!m_state.IsObserved() && !(original && original->m_state.IsObserved()))
        // Both flags in one call: the clones keep their breakpoints.
        Surely([&] { ChgDSNodeDBGFlagsFlags(kAllNodes, kBreakPoints, false); });
}

void KQDebugger::ForgetMarks()
{
    ForgetBreakPoints();
    // The clones are visited one by one because ForgetBreakPoints doesn't pass its change on to
    // them, and because each may have observers of its own.
    if (m_unit->HasClones())
        for (const Gexon* const clone : *m_unit->m_clones)
            if (KQDebugger* const debugger = DebuggerOf(clone))
                debugger->ForgetBreakPoints();
    // These marks go even if a clone or original is observed, unlike the breakpoints.
    Surely([&] { ChgDSNodeDBGFlagsFlags(kAllNodes, kNodeHilite | kNodeTempBreak | kNodePause | kNodePauseLater, false); });
    if (DSHeader* const header = ExecUnits().GetDSHeader(m_unit))
        TheDebuggee().ForgetStepsInto(header);
    // Wrapped separately, so that an error in one step doesn't prevent the next.
    Surely([&] { SetKQUnPaused(); });
    Surely([&] { HiliteOff(); });
}

// Resumes a called unit that was suspended until a person lets it continue. A call that has just begun checks for itself whether to
// suspend.
static void EndSuspensionOf(Gexon* unit)
{
    // In any other state there is nothing to resume.
    if (unit->m_execution.GetKQExecState() != kKQSuspended)
        return;
    unit->m_execution.SetKQResuming();
    unit->m_execution.Resume();
}

static void EndSuspensionIn(Gexon* unit)
{
    DSHeader* const header = ExecUnits().GetDSHeader(unit);
    if (!header || !header->suspendOnCall)
        return;
    // Cleared before the unit resumes, so that a call that is just beginning finds the flag off
    // and doesn't suspend after all.
    header->suspendOnCall = 0;
    DSRecalcNeedsDebugCheck(header);
    EndSuspensionOf(unit);
}

// Ends the suspension of this unit, and of its clones that aren't observed: those that were made while it was suspended have copied it.
void KQDebugger::EndSuspension()
{
    EndSuspensionIn(m_unit);
    if (!m_unit->HasClones())
        return;
    // A clone without a KQDebugger counts as not observed.
    for (Gexon* const clone : *m_unit->m_clones)
        if (const KQDebugger* const debugger = DebuggerOf(clone); !debugger || !debugger->m_state.IsObserved())
            EndSuspensionIn(clone);
}

void KQDebugger::AddWishes(KQParamTable* call, KQCallFlags wishes)
{
    // Records only the flags that the call lacked, before ChangeWishes is called. With flags 0b001
    // and wishes 0b011 it records 0b010, so that ForgetWishes later leaves the call's own 0b001
    // alone. Repeated wishes for the same caller node accumulate.
    m_wishes[call->callerNode] |= wishes & ~call->flags;
    ChangeWishes(call, wishes, true);
}

void KQDebugger::ForgetWishes()
{
    DSHeader* const header = ExecUnits().GetDSHeader(m_unit);
    // Empties the record at once, so a second call does nothing. The record is dropped even if
    // there is no data space whose calls could be restored.
    const std::map<int32_t, KQCallFlags> wishes = std::exchange(m_wishes, {});
    for (KQParamTable* call = header && !wishes.empty() ? header->paramTable : nullptr; call; call = call->next) {
        const auto added = wishes.find(call->callerNode);
        if (added == wishes.end())
            continue;
        ChangeWishes(call, added->second, false);
        // Resumes the called unit only if the debugger itself had asked for the suspension. The
        // pointer in the call is checked first, since the unit may no longer exist.
        if (added->second & kCallSuspends && call->unit && ExecUnits().IsValidKQ(call->unit))
            EndSuspensionOf(call->unit);
    }
}

// Stops keeping the values of wires, which takes time at each node.
void KQDebugger::ForgetWires()
{
    IProbeRuntime& probes = Component<IProbeRuntime>::Get();
    probes.AfterProbesOff(m_unit);
    // Only a unit with a data space has fields to dispose of.
    if (m_unit->m_execution.dataBlock)
        probes.DisposeAfterProbeFields(m_unit->m_execution.dataBlock);
}

void KQDebugger::KeepOwnState()
{
    // Only the first call saves the state; a later one would save flags that debugging has already
    // changed. GiveBackOwnState empties the copy, so the next session starts with a new one.
    if (!m_own)
        m_own = {m_unit->m_instrState, m_unit->m_persistFlags1};
}

void KeepOwnStateOf(OrNull<Gexon*> unit)
{
    if (auto* const debugger = unit ? dynamic_cast<KQDebugger*>(unit->GetDebugger()) : nullptr)
        debugger->KeepOwnState();
}

// Restores the state that the unit had before it was debugged: removes what kept other users out, and gives back its abilities. Flags that
// kept others out before, but have been cleared since, for instance by new code, aren't set again.
void KQDebugger::GiveBackOwnState()
{
    constexpr KQInstrState kAbilities = kKQDebugCapable | kKQHasDebugCode | kKQRunMode;
    constexpr KQPersistFlags1 kErrors = kKQEditorErrors | kKQSuspendOnCall;
    // Nothing was saved, or the unit is going away and its flags are left as they are.
    if (!m_own || m_unit->m_flags3 & kKQLeaving || m_unit->m_flags6 & kKQBeingDisposedOf)
        return;
    const OwnState own = *std::exchange(m_own, std::nullopt);
    // Clears only the blocking flags that the unit didn't have before. If kKeepOthersOut were 0b11
    // and the saved state had 0b01, bit 0b10 is cleared and 0b01 stays as it is now, set or not.
    // Abilities are only added back.
    m_unit->m_instrState = (m_unit->m_instrState & ~(kKeepOthersOut & ~own.instrState)) | (own.instrState & kAbilities);
    m_unit->m_persistFlags1 &= ~(kErrors & ~own.flags);
    // The flags and this count are settled before the two calls that follow, so that these work
    // with the values the unit keeps.
    m_unit->m_execution.reservedCount2 = 0;
    UpdateKQReservation(m_unit);
    KQReservable(m_unit);
}

// Removes all effects of debugging once the last observer has left, so that the program continues to run.
void KQDebugger::LetGo()
{
    if (m_state.IsObserved())
        return;
    // Comes first: from here on HoldsNodes returns false, so marks that aren't removed yet can't
    // hold more clumps for an observer to come.
    m_state.ExpectNobody();
    ForgetMarks();
    ForgetWires();
    // Needed besides HiliteOff, which returns before its own StopStep if the unit isn't
    // highlighted or is being stepped.
    Surely([&] { StopStep(); });
    Surely([&] { EndSuspension(); });
    Surely([&] { ForgetWishes(); });
    // Comes last, so that the steps before it can't alter the flags once they are restored.
    Surely([&] { GiveBackOwnState(); });
}

MgErr KQDebugger::RemoveObserver(RChannel* channel)
{
    // If the channel couldn't be removed, the debugging state stays as it is and the caller gets
    // the error.
    const MgErr err = m_state.RemoveRChannel(channel);
    if (!err)
        LetGo();
    return err;
}

// For a channel that is already lost: an error in removing it is ignored, and the cleanup is tried
// regardless.
void KQDebugger::ObserverHasGone(OrNull<RChannel*> channel)
{
    (void)m_state.RemoveRChannel(channel);
    LetGo();
}
