// The debugger of one unit: see IDebugger. What others may see of it lies in its state, and changes there by methods.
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
    // The server is the debugger of the engine where the unit runs. With a model it begins with that one's flags and marks. Throws
    // std::bad_alloc.
    KQDebugger(Gexon* unit, JQContext* context, bool isServer, OrNull<const KQDebugger*> model = nullptr);

    // A clump of the unit is held. stops: the unit has to stop there, for one of these breakpoints, or because it steps. Main thread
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
    // The same for one who may never have observed, and only marked the unit. It needs no memory.
    void ObserverHasGone(OrNull<fq::jq::remoteobject::RChannel*> channel);
    // Before somebody on another machine changes what the unit is, or says that it can't be used. All that goes with the last observer.
    void KeepOwnState();
    // Adds to what is wished of a call that the unit makes, as long as somebody observes it. std::bad_alloc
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
    std::optional<OwnState> m_own;           // while others say what it is
    std::map<int32_t, KQCallFlags> m_wishes; // that observers have added, by the calls' nodes
};

// Marks by which nobody else can use a unit.
constexpr KQInstrState kKeepOthersOut = kKQNoPatching | kKQEditing | kKQNotReady | kKQCompileAgain | kKQNotCloneableYet;
void KeepOwnStateOf(OrNull<Gexon*> unit);  // of one that may have no debugger
