// A debugger's state as an observer gets it, and what one sends: flags, a byte for each node, the held nodes.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "debugger/DebuggerState.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/interfaces/IExecKQ.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"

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

void DebuggerState::LoadMarks()
{
    DSHeader* const header = ExecUnits().GetDSHeader(m_unit);
    const std::vector<uint8_t> marks = CopyMarks();
    if (header && header->debugNodeCount == int32_t(marks.size()))
        (void)Component<IDebuggee>::Get().LoadSStepFlags(header, header->debugNodeCount, marks.data());
}

// Whether something has changed.
bool DebuggerState::TakeMarks(Marks marks, bool merge)
{
    {
        const std::lock_guard lock(m_lock);
        if (marks.empty() || marks == m_marks)
            return false;
        if (m_marks.empty()) {
            m_marks = std::move(marks);
        } else if (marks.size() != m_marks.size()) {
            DBG_REPORT(kDWarn, "There is mismatch of number of nodes");
            m_marks.assign(m_marks.size(), 0);
        } else if (merge) {
            for (size_t i = 1; i < marks.size(); i++)
                m_marks[i] |= marks[i] & kBreakPoints;
        } else {
            m_marks = std::move(marks);
        }
    }
    LoadMarks();
    return true;
}

MgErr DebuggerState::Sync(BinDataReader& reader, bool merge, bool* changed)
{
    const uint32_t flags = reader.ReadU32();
    Marks marks;
    Nodes nodes;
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

    for (const uint32_t bit : {kDebugHiliting, kDebugStepping, kDebugPaused})
        if ((flags ^ Flags()) & bit)
            ChangeDebugState(bit, flags & bit);
    const bool marksChanged = TakeMarks(std::move(marks), merge);
    if (changed)
        *changed = marksChanged;
    if (const size_t held = GetPendingNodes().size())
        DBG_REPORT(kDWarn, "PendingNode List is not empty = " << uint32_t(held) << " count");
    ClearPendingQueue();
    for (const CountedPtr<PendingNode>& node : nodes)
        EnQPendingNode(node);
    return kNoErr;
}

bool DebuggerState::MergeBreakPoints(const DebuggerState& other, bool replace, BreakPointChanged tell)
{
    struct Change {
        int32_t node;
        bool on, isNode;
    };
    const Marks theirs = other.CopyMarks();
    std::vector<Change> changes;
    {
        const std::lock_guard lock(m_lock);
        if (theirs.size() != m_marks.size()) {
            DBG_REPORT(kDWarn, "m_nNodes != rhs->m_nNodes");
            return false;
        }
        for (int32_t node = 1; node < int32_t(theirs.size()); node++)
            for (const uint8_t flag : {kNodeBreak, kNodeSignalBreak})
                if (const bool on = theirs[node] & flag; (theirs[node] ^ m_marks[node]) & flag && (on || replace))
                    changes.push_back({node, on, flag == kNodeBreak});
        if (changes.empty())
            return false;
        if (replace && !tell)
            m_marks = theirs;  // steps and highlights, too
        else
            for (const Change& change : changes)
                m_marks[change.node] ^= change.isNode ? kNodeBreak : kNodeSignalBreak;
        m_caller = {};
    }
    LoadMarks();
    for (const Change& change : changes)
        if (tell)
            tell(m_unit, change.node, change.on, change.isNode);
    return true;
}
