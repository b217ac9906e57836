// A clump that is held at a node. Observers of the debugger receive a copy.
#pragma once
#include "components/IDebugger.h"
#include "core/memory/Counted.h"
#include "core/memory/CountedPtr.h"
#include <atomic>
#include <utility>

class PendingNode : public RefCounted<PendingNode> {
public:
    PendingNode() { gNPendingNodes++; }
    PendingNode(const SingleNodeExecRec& event, const SStepArgs& args);
    PendingNode(const PendingNode&) = delete;
    PendingNode& operator=(const PendingNode&) = delete;

    // Writes big-endian words: the members from qeIndex on, in their order, then the number of callers and two words for
    // each.
    void Flatten(BinDataWriter& writer) const;
    static CountedPtr<PendingNode> Read(BinDataReader& reader);  // errors are reported by the reader. Throws std::bad_alloc

    int32_t qeIndex = 0;                        // index of the clump; identifies this node while it is held
    int32_t nodeToReport = 0, nodeToShow = 0;
    int32_t node = 0;                           // where it stops; 0 if it is only highlighted
    int32_t step = 0;                           // 1 if it was stopped by a step; else the node's breakpoint flags
    int32_t firstProbe = 0, probeCount = 0;     // the signals that the node has produced
    int32_t codeNode = 0;                       // the node's number in compiled code
    std::atomic<int32_t> nodeFlags = 0;         // NodeDebugFlags; kNodeHilite is cleared once shown
    int32_t whenCalled = 0;                     // 0 or 1: before the node; 2: after it
    int32_t reserved = 0;
    int32_t nextCall = 0;                       // the node of the next call of a unit
    int32_t callerID = 0, callerNode = 0;       // the server's number for the calling unit; 0 if none
    std::vector<std::pair<uint32_t, int32_t>> callers;  // numbers of units, and their nodes; the direct caller comes first

    static inline std::atomic<int32_t> gNPendingNodes = 0;  // the number of existing objects; the shutdown reports any that are left

private:
    friend RefCounted;
    ~PendingNode() { gNPendingNodes--; }
};
