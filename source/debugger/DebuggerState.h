// What is marked in a unit, which of its clumps are held, and whether it pauses, steps or is highlighted.
//
// What people mark stands here and in the unit's data space, where execution reads it: ChangeMarks alone changes either. Execution's
// own marks, as that of a step out of a call, are in the data space only.
#pragma once
#include "core/threads/Lock.h"
#include "debugger/ISetDebuggerState.h"
#include "exec/interfaces/IDebuggee.h"

constexpr NodeDebugFlags kBreakPoints = kNodeSignalBreak | kNodeBreak;

class DebuggerState final : public ISetDebuggerState {
public:
    // With a model it begins with that one's flags and marks. Throws std::bad_alloc.
    DebuggerState(Gexon* unit, RDomain rDomain, bool isServer, OrNull<const DebuggerState*> model = nullptr);

    // -- DebugStateBits
    DebugStateBits Flags() const { return DebugStateBits(m_flags.load()); }
    void ShowFlags(DebugStateBits bits, bool on) { on ? m_flags |= bits : m_flags &= ~bits; }  // nobody hears of it

    // -- Marks: NodeDebugFlags
    MgErr KQInitProcStage(int32_t nodeCount);  // none is marked. kMemErr: there are none
    int32_t CountNodes() const;            // and one more, which is none
    bool HasMark(int32_t node, NodeDebugFlags flags) const;
    bool HasMarks(NodeDebugFlags flags) const;  // on any node

    // -- Held nodes
    using Nodes = std::vector<CountedPtr<PendingNode>>;
    Nodes GetPendingNodes() const;         // std::bad_alloc
    CountedPtr<PendingNode> FirstPendingNode(int32_t nodeOrAll = kAllNodes) const;  // null: none is held there
    // Where the unit runs, what was held goes on. That takes no memory, and observers don't hear of it.
    void ClearPendingQueue();
    bool ClearFirstPendingNode(int32_t nodeOrAll = kAllNodes);  // false: none is held there
    // Whether a clump may be held: somebody can see it there.
    bool HoldsNodes() const;
    // The element is held now. Where the unit runs, nodes of others aren't taken, whoever sends them. std::bad_alloc
    void ExpectElement(int32_t clumpIndex);
    void DontExpect(int32_t clumpIndex);
    bool GetExecHiliteNode(int32_t* node) const;
    bool DoneHiliting(int32_t node);
    void ClearHiliteQueue();

    bool GetLastCaller(int32_t* callerID, int32_t* node) const;  // who has stepped into the unit. False: nobody

    // -- As bytes, and from them: see IDebugger
    void Flatten(BinDataWriter& writer) const;
    MgErr Sync(BinDataReader& reader, bool merge, OrNull<bool*> changed);
    // Adds the breakpoints that another state of the same unit has; with replace also removes others. The procedure, which may be
    // null, hears of each. False: nothing has changed.
    using BreakPointChanged = void (*)(Gexon* unit, int32_t node, bool on, bool isNode);
    bool MergeBreakPoints(const DebuggerState& other, bool replace, OrNull<BreakPointChanged> tell);

    // -- Methods
    void SetServerRef(uint32_t refOrNone) override;  // a mirror without server forgets the held nodes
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
    void ChangeMarks(int32_t nodeOrAll, NodeDebugFlags flags, bool on);  // under the lock, so both places have the same order of changes
    void SetMarks(int32_t node, NodeDebugFlags marks);       // which of them are on. Under the lock
    bool TakeMarks(const Marks& marks, bool merge);
    bool IsExpected(int32_t clumpIndex);    // once. Under the lock
    void Insert(const CountedPtr<PendingNode>& node);
    bool DeletePendingqEIndex(int32_t clumpIndex);

    Gexon* const m_unit;
    std::atomic<uint32_t> m_flags;
    mutable Lock<"DebuggerState"> m_lock;   // of all that follows, and of the marks in the data space. Nothing but memory is taken under it
    Marks m_marks;                          // by node; the first is of none
    Nodes m_pending;
    std::vector<int32_t> m_expected;
    Caller m_caller;
};
