// The debugger state of a unit: marked nodes, held clumps, and whether the unit is paused, stepped or highlighted.
//
// Marks that users set are kept here and also in the unit's data space, where execution reads them. Only ChangeMarks may
// change them. Marks that execution sets itself, such as the one for stepping out of a call, are only in the data space.
#pragma once
#include "core/threads/Lock.h"
#include "debugger/ISetDebuggerState.h"
#include "exec/interfaces/IDebuggee.h"

constexpr NodeDebugFlags kBreakPoints = kNodeSignalBreak | kNodeBreak;

class DebuggerState final : public ISetDebuggerState {
public:
    // Copies the flags and marks of `model`, if given. Throws std::bad_alloc.
    DebuggerState(Gexon* unit, RDomain rDomain, bool isServer, OrNull<const DebuggerState*> model = nullptr);

    // -- DebugStateBits
    DebugStateBits Flags() const { return DebugStateBits(m_flags.load()); }
    void ShowFlags(DebugStateBits bits, bool on) { on ? m_flags |= bits : m_flags &= ~bits; }  // doesn't tell observers

    // -- Marks: NodeDebugFlags
    MgErr KQInitProcStage(int32_t nodeCount);  // clears all marks; after kMemErr no node can be marked
    int32_t CountNodes() const;            // the number of nodes, plus one for number 0, which is no node
    bool HasMark(int32_t node, NodeDebugFlags flags) const;
    bool HasMarks(NodeDebugFlags flags) const;  // on any node

    // -- Held nodes
    using Nodes = std::vector<CountedPtr<PendingNode>>;
    Nodes GetPendingNodes() const;         // throws std::bad_alloc
    CountedPtr<PendingNode> FirstPendingNode(int32_t nodeOrAll = kAllNodes) const;  // null if no clump is held there
    // Removes all held clumps. In the engine where the unit runs, they continue. Needs no memory, and doesn't tell
    // observers.
    void ClearPendingQueue();
    bool ClearFirstPendingNode(int32_t nodeOrAll = kAllNodes);  // false if no clump is held there
    // Whether clumps may be held: only if a user can see them.
    bool HoldsNodes() const;
    // Call when a clump is being held. In the engine where the unit runs, pending nodes are accepted only for such clumps,
    // whoever sends them. Throws std::bad_alloc.
    void ExpectElement(int32_t clumpIndex);
    void DontExpect(int32_t clumpIndex);
    bool GetExecHiliteNode(int32_t* node) const;
    bool DoneHiliting(int32_t node);
    void ClearHiliteQueue();

    // The caller that has stepped into the unit. Returns false if there is none.
    bool GetLastCaller(int32_t* callerID, int32_t* node) const;

    // -- Conversion to bytes and back: see IDebugger
    void Flatten(BinDataWriter& writer) const;
    MgErr Sync(BinDataReader& reader, bool merge, OrNull<bool*> changed);
    // Adds the breakpoints of another state of the same unit; with `replace` also removes breakpoints that the other state
    // lacks. Calls `tell`, which may be null, for each change. Returns false if nothing has changed.
    using BreakPointChanged = void (*)(Gexon* unit, int32_t node, bool on, bool isNode);
    bool MergeBreakPoints(const DebuggerState& other, bool replace, OrNull<BreakPointChanged> tell);

    // -- Methods
    void SetServerRef(uint32_t refOrNone) override;  // without a server, a mirror forgets the held nodes
    void ChangeUserBreakPoints(int32_t nodeOrAll, NodeDebugFlags flags, bool on) override;
    void ChangeDebugState(DebugStateBits bits, bool on) override;
    void Fire(const std::vector<int32_t>& clumpIndexes) override;
    void EnQPendingNode(const CountedPtr<PendingNode>& node) override;
    void ShowBreakNodeIdx(int32_t node, Bool32 isNode) override;
    void StartHiliting(int32_t lastNodeOrNone) override;
    void SetTmpBreakPtAtCallerNIdx() override;
    void SubKQCall(Bool32 entering, int32_t callerNodeOrNone, int32_t callerRefOrNone) override;
    void SetOpenFPWhenSteppedIn(int32_t node) override;

private:
    using Marks = std::vector<uint8_t>;
    struct Caller {
        int32_t entering = 0, node = 0, id = 0;
    };

    Marks CopyMarks() const;
    // Call with m_lock held, so that both places see changes in the same order.
    void ChangeMarks(int32_t nodeOrAll, NodeDebugFlags flags, bool on);
    void SetMarks(int32_t node, NodeDebugFlags marks);       // sets all marks of a node. Call with m_lock held
    bool TakeMarks(const Marks& marks, bool merge);
    bool IsExpected(int32_t clumpIndex);    // true only once for each expected clump. Call with m_lock held
    void Insert(const CountedPtr<PendingNode>& node);
    bool DeletePendingqEIndex(int32_t clumpIndex);

    Gexon* const m_unit;
    std::atomic<uint32_t> m_flags;
    // Guards the members that follow, and the marks in the data space. While it is held, no other lock is taken, except by
    // memory allocation.
    mutable Lock<"DebuggerState"> m_lock;
    Marks m_marks;                          // by node number; the first entry is unused
    Nodes m_pending;
    std::vector<int32_t> m_expected;
    Caller m_caller;
};
