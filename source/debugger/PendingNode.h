// A clump that is held at a node, and where it stands. Those who observe the debugger have a copy.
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

    // Big-endian words: those below in their order, the count of callers, two for each.
    void Flatten(BinDataWriter& writer) const;
    static CountedPtr<PendingNode> Read(BinDataReader& reader);  // an error is the reader's. std::bad_alloc

    int32_t qeIndex = 0;                        // the element's; names the node while it is held
    int32_t nodeToReport = 0, nodeToShow = 0;
    int32_t node = 0;                           // where it stops; 0: it is only highlighted
    int32_t step = 0;                           // 1: by a step; else the break flags that the node has
    int32_t firstProbe = 0, probeCount = 0;     // the wires that the node has brought
    int32_t codeNode = 0;                       // as its code counts
    std::atomic<int32_t> nodeFlags = 0;         // NodeDebugFlags; kNodeHilite goes once it has been shown
    int32_t whenCalled = 0;                     // 0, 1: before the node; 2: behind it
    int32_t reserved = 0;
    int32_t nextCall = 0;                       // the node of the next call of a unit
    int32_t callerID = 0, callerNode = 0;       // the server's number of the calling unit; 0: none
    std::vector<std::pair<uint32_t, int32_t>> callers;  // numbers and nodes, the direct caller first

    static inline std::atomic<int32_t> gNPendingNodes = 0;  // that exist; the shutdown reports those left

private:
    friend RefCounted;
    ~PendingNode() { gNPendingNodes--; }
};
