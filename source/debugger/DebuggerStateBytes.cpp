// The state of a debugger as it is sent to observers and received from them: flags, a byte for each node, and the held nodes.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "debugger/DebuggerState.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"

// Writes what Sync reads, in the same order: flags, the count of marks and their bytes, then the
// count of held nodes and the nodes. The lock makes marks and nodes belong to the same moment.
void DebuggerState::Flatten(BinDataWriter& writer) const
{
    const std::lock_guard lock(m_lock);
    writer.WriteU32(Flags());
    writer.WriteU32(uint32_t(m_marks.size()));
    writer.WriteBytes(m_marks.data(), uint32_t(m_marks.size()));
    writer.WriteU32(uint32_t(m_pending.size()));
    for (const PendingNode* const node : m_pending)
        node->Flatten(writer);
}

MgErr DebuggerState::Sync(BinDataReader& reader, bool merge, OrNull<bool*> changed)
{
    const uint32_t flags = reader.ReadU32();
    Marks marks;
    Nodes nodes;
    // Reads the whole record into locals first. If it is too short or memory runs out, Sync
    // returns before it has changed anything.
    const MgErr err = CodeOf([&] {
        MgErr readErr = kNoErr;
        const uint32_t count = reader.ReadU32();
        const uint8_t* const bytes = reader.GetError() ? nullptr : reader.GetBuffer()->GetDataPointer(count, readErr);
        if (bytes && !readErr)
            marks.assign(bytes, bytes + count);
        reader.SetError(readErr);
        for (uint32_t left = reader.ReadU32(); left && !reader.GetError(); left--)
            nodes.push_back(PendingNode::Read(reader));
        return reader.GetError();
    });
    if (err)
        return err;

    // Only bits that differ are changed: with 5 received and 1 set here, 5 ^ 1 = 4 changes
    // kDebugHiliting alone. Pausing comes last, so its event finds the other flags up to date.
    for (const DebugStateBits bit : {kDebugHiliting, kDebugStepping, kDebugPaused})
        if ((flags ^ Flags()) & bit)
            ChangeDebugState(DebugStateBits(bit), flags & bit);
    const bool marksChanged = TakeMarks(marks, merge);
    if (changed)
        *changed = marksChanged;
    if (const size_t held = GetPendingNodes().size())
        DBG_REPORT(kDWarn, "PendingNode List is not empty = " << uint32_t(held) << " count");
    // The received list replaces the old one.
    ClearPendingQueue();
    for (const CountedPtr<PendingNode>& node : nodes)
        EnQPendingNode(node);
    return kNoErr;
}
