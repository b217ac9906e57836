// The debugger of one unit; see IDebugger. Observers see only its DebuggerState, which debug methods change.
#pragma once
#include "config/KQFlags.h"
#include "debugger/DebugMethods.h"
#include "debugger/DebuggerState.h"
#include "debugger/KQStepping.h"
#include "exec/dataspace/DSHeader.h"
#include "server/calls/CallKQ.h"
#include <map>
#include <optional>

class KQDebugger final : public KQStepping {
public:
    // `isServer` is set in the engine where the unit runs. The new debugger copies the flags and marks of `model`. Throws
    // std::bad_alloc.
    KQDebugger(Gexon* unit, JQContext* context, bool isServer, OrNull<const KQDebugger*> model = nullptr);

    // Handles a clump of the unit that is held at a node. `stops` means that the unit must stop there, because of the
    // breakpoints `breaks` or because it is being stepped. Call on the main thread.
    void HandleSingleNodeExecEvent(const CountedPtr<PendingNode>& node, bool stops, Bool32 breaks);
    bool HoldsNodes() const { return m_state.HoldsNodes(); }
    DebuggerState::Nodes GetPendingNodes() const { return m_state.GetPendingNodes(); }
    bool MergeBreakPoints(const KQDebugger& other, bool replace, OrNull<DebuggerState::BreakPointChanged> tell)
    {
        return m_state.MergeBreakPoints(other.m_state, replace, tell);
    }

    // -- IDebugger
    bool IsHiliting() const override { return m_state.Flags() & kDebugHiliting; }
    bool IsPaused() const override { return m_state.Flags() & kDebugPaused; }
    bool IsSingleStepping() const override { return m_state.Flags() & kDebugStepping; }
    void HiliteOn() override { ChangeDebugState(kDebugHiliting, true); }
    void HiliteOff() override;

    void ChangeBreakPoint(int32_t nodeOrAll, bool on, bool isNode) override
    {
        ChgDSNodeDBGFlagsFlags(nodeOrAll, isNode ? kNodeBreak : kNodeSignalBreak, on);
    }
    void ChangeTempBreakPoint(int32_t nodeOrAll, bool on) override { ChgDSNodeDBGFlagsFlags(nodeOrAll, kNodeTempBreak, on); }
    void ChangeHiliting(int32_t nodeOrAll, bool on) override { ChgDSNodeDBGFlagsFlags(nodeOrAll, kNodeHilite, on); }
    void ChangeSingleStepping(int32_t nodeOrAll, bool on) override { ChgDSNodeDBGFlagsFlags(nodeOrAll, kNodeStep, on); }
    int32_t RemoveBreakPoints() override;
    bool HasNodeBreakPoint(int32_t node) const override;
    bool HasSigBreakPoint(int32_t node) const override { return m_state.HasMark(node, kNodeSignalBreak); }
    bool HasBreakPoint(int32_t node) const override { return m_state.HasMark(node, kBreakPoints); }
    bool HasBreakPoints() const override { return m_state.HasMarks(kBreakPoints); }
    void CopyHiliteTableInfo(DSHeader* clone) const override;
    void SetTmpBreakPtAtCallerNIdx() override;
    void SetOpenFPWhenSteppedIn(int32_t node) override;

    void Fire(int32_t nodeOrAll) override;
    void StopStep() override { Fire(kAllNodes); }
    bool GetPendingNodeIdx(OrNull<int32_t*> nodeToReport, OrNull<int32_t*> nodeToShow) const override;
    bool GetCallerNIdx(OrNull<Gexon**> unit, OrNull<int32_t*> node) const override;
    void GetKQCallStack(std::vector<Gexon*>& callers, std::vector<int32_t>& nodes) const override;
    bool LastReportedCallerNIdx(OrNull<Gexon**> unit, OrNull<int32_t*> node) const override;

    bool GetExecHiliteNode(int32_t* node) const override { return m_state.GetExecHiliteNode(node); }
    bool DoneHiliting(int32_t node) override { return m_state.DoneHiliting(node); }
    void ClearHiliteQueue() override { m_state.ClearHiliteQueue(); }
    bool IsHiliteQueueEmpty() const override;
    void PrimeNodes(int32_t firstNodeOrAll, int32_t count) override;
    void PrimeQElements(const std::set<int32_t>& clumpIndexes) override;

    MgErr AddObserver(fq::jq::remoteobject::RChannel* channel) override { return m_state.AddRChannel(channel); }
    MgErr RemoveObserver(fq::jq::remoteobject::RChannel* channel) override;
    // Like RemoveObserver, but also for a channel that may never have observed the unit and only set marks in it. Needs no
    // memory.
    void ObserverHasGone(OrNull<fq::jq::remoteobject::RChannel*> channel);
    // Saves the unit's own state. Call before another machine changes the unit's state or marks it as unusable. The state is
    // restored when the last observer is removed.
    void KeepOwnState();
    // Adds flags to a call that the unit makes; they are removed with the last observer. Throws std::bad_alloc.
    void AddWishes(KQParamTable* call, KQCallFlags wishes);
    uint32_t GetServerRef() const override { return m_state.ServerRef(); }
    void SetServerRef(uint32_t refOrNone) override;
    void ServerClientTransition(bool toServer) override { m_state.ServerClientTransition(toServer); }
    void Flatten(BinDataWriter& writer) const override { m_state.Flatten(writer); }
    MgErr Sync(BinDataReader& reader, bool merge, OrNull<bool*> changed) override { return m_state.Sync(reader, merge, changed); }

    void UNSAFE_SetPauseState() override { m_state.ShowFlags(kDebugPaused, true); }
    void UNSAFE_SetHiliteState() override { m_state.ShowFlags(kDebugHiliting, true); }
    void UNSAFE_SetPauseHiliteState() override { m_state.ShowFlags(kDebugPaused | kDebugHiliting, true); }
    void UNSAFE_ResetPauseState() override { m_state.ShowFlags(kDebugPaused, false); }
    void UNSAFE_ResetHiliteState() override { m_state.ShowFlags(kDebugHiliting, false); }
    void UNSAFE_ResetPauseHiliteState() override { m_state.ShowFlags(kDebugPaused | kDebugHiliting, false); }

    MgErr KQInitProcStage(int32_t nodeCount) override { return m_state.KQInitProcStage(nodeCount); }
    void SingleNodeExecEvent(const SingleNodeExecRec& event) override;
    void SubKQCall(bool entering, int32_t callerNodeOrNone, uint32_t callerServerKQIDOrNone) override;

protected:
    void ChangeDebugState(DebugStateBits bits, bool on) override;
    void ChangeUserBreakPoints(int32_t nodeOrAll, NodeDebugFlags flags, bool on) override;
    fq::jq::remoteobject::TxBuilder& Transactions() override { return m_state.Transactions(); }

private:
    template <class Change> void Commit(fq::jq::remoteobject::DebugMethodID id, std::initializer_list<int32_t> words, Change change);
    void LetGo();
    void ForgetBreakPoints();
    void ForgetMarks();
    void EndSuspension();
    void ForgetWires();
    void GiveBackOwnState();
    void ForgetWishes();

    struct OwnState {
        KQInstrState instrState;
        KQPersistFlags1 flags;
    };

    DebuggerState m_state;
    std::optional<OwnState> m_own;           // set while observers determine the unit's state
    std::map<int32_t, KQCallFlags> m_wishes; // call flags that observers have added, by the calls' nodes
};

// Any of these bits prevents others from using the unit.
constexpr KQInstrState kKeepOthersOut = kKQNoPatching | kKQEditing | kKQNotReady | kKQCompileAgain | kKQNotCloneableYet;
void KeepOwnStateOf(OrNull<Gexon*> unit);  // also for units without a debugger
