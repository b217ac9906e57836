/*
 * Describes a clump that is held at a node, and turns it into a flat row of words and back.
 * Flatten and Read both go through ForEachWord, so a change of the order there changes both sides
 * at once. The callers follow the fixed words, led by their number.
 */
#include "debugger/PendingNode.h"
#include "exec/interfaces/IDebuggee.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"

PendingNode::PendingNode(const SingleNodeExecRec& event, const SStepArgs& args)
    : qeIndex(int32_t(event.element)), nodeToReport(args.nodeToReport), nodeToShow(args.nodeToShow), node(event.node), step(event.step),
      firstProbe(args.probes[0]), probeCount(args.probes[1]), codeNode(args.node), nodeFlags(event.nodeFlags), whenCalled(int32_t(args.stage)),
      reserved(args.reservedToo), nextCall(args.nextCall), callerID(int32_t(event.callerID)), callerNode(event.callerNode)
{
    gNPendingNodes++;
}

// Visits the words in the order in which they are sent.
template <class Node, class Visit> static void ForEachWord(Node& node, Visit visit)
{
    visit(node.qeIndex), visit(node.nodeToReport), visit(node.nodeToShow), visit(node.node), visit(node.step);
    visit(node.firstProbe), visit(node.probeCount), visit(node.codeNode), visit(node.nodeFlags), visit(node.whenCalled);
    visit(node.reserved), visit(node.nextCall), visit(node.callerID), visit(node.callerNode);
}

void PendingNode::Flatten(BinDataWriter& writer) const
{
    // The word is taken by reference because nodeFlags is atomic and can't be copied.
    ForEachWord(*this, [&](const auto& word) { writer.WriteI32(word); });
    writer.WriteU32(uint32_t(callers.size()));
    for (const auto& [id, callingNode] : callers) {
        writer.WriteU32(id);
        writer.WriteI32(callingNode);
    }
}

CountedPtr<PendingNode> PendingNode::Read(BinDataReader& reader)
{
    const CountedPtr node = new PendingNode;
    ForEachWord(*node, [&](auto& word) { word = reader.ReadI32(); });
    // The number comes from the stream, so the loop also ends at the first read error.
    for (uint32_t left = reader.ReadU32(); left && !reader.GetError(); left--) {
        // Read in a statement of its own, as C++ doesn't fix the order in which arguments are
        // evaluated.
        const uint32_t id = reader.ReadU32();
        node->callers.emplace_back(id, reader.ReadI32());
    }
    return node;
}
