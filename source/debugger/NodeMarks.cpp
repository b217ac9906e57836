// Marks of nodes: those in the debugger, and those in the data space, which are read while the unit runs.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "debugger/DebuggerState.h"
#include "exec/interfaces/IExecKQ.h"
#include <algorithm>

constexpr NodeDebugFlags kPeoplesMarks = kNodeStep | kNodeHilite | kBreakPoints;  // all other marks are set only by the engine
constexpr NodeDebugFlags kAllMarks = kPeoplesMarks | kNodeTempBreak | kNodePause | kNodePauseLater;

MgErr DebuggerState::KQInitProcStage(int32_t nodeCount)
{
    const std::lock_guard lock(m_lock);
    m_caller = {};
    m_marks.clear();
    return CodeOf([&] { m_marks.resize(nodeCount); });
}

DebuggerState::Marks DebuggerState::CopyMarks() const
{
    const std::lock_guard lock(m_lock);
    return m_marks;
}

int32_t DebuggerState::CountNodes() const
{
    const std::lock_guard lock(m_lock);
    return int32_t(m_marks.size());
}

bool DebuggerState::HasMark(int32_t node, NodeDebugFlags flags) const
{
    const std::lock_guard lock(m_lock);
    return 0 < node && node < int32_t(m_marks.size()) && m_marks[node] & flags;
}

bool DebuggerState::HasMarks(NodeDebugFlags flags) const
{
    const std::lock_guard lock(m_lock);
    return !m_marks.empty() && std::any_of(m_marks.begin() + 1, m_marks.end(), [=](uint8_t mark) { return mark & flags; });
}

void DebuggerState::ChangeMarks(int32_t nodeOrAll, NodeDebugFlags flags, bool on)
{
    flags &= kAllMarks;  // drops other flags that an observer sends: nothing would ever clear them
    const int32_t count = int32_t(m_marks.size());
    const int32_t first = nodeOrAll == kAllNodes ? 1 : nodeOrAll, end = nodeOrAll == kAllNodes || nodeOrAll >= count ? count : nodeOrAll + 1;
    for (int32_t i = first; 0 < first && i < end; i++)
        m_marks[i] = on ? m_marks[i] | (flags & kPeoplesMarks) : m_marks[i] & ~(flags & kPeoplesMarks);
    if (DSHeader* const header = ExecUnits().GetDSHeader(m_unit))
        Component<IDebuggee>::Get().ChangeNodeDebugSettings(header, nodeOrAll, flags, on);
}

void DebuggerState::SetMarks(int32_t node, NodeDebugFlags marks)
{
    ChangeMarks(node, marks, true);
    ChangeMarks(node, kPeoplesMarks & ~marks, false);
}

void DebuggerState::ChangeUserBreakPoints(int32_t nodeOrAll, NodeDebugFlags flags, bool on)
{
    const std::lock_guard lock(m_lock);
    ChangeMarks(nodeOrAll, flags, on);
}

// Returns true if a mark has changed.
bool DebuggerState::TakeMarks(const Marks& marks, bool merge)
{
    const std::lock_guard lock(m_lock);
    if (marks.empty() || marks == m_marks)
        return false;
    if (m_marks.empty())
        m_marks.resize(marks.size());
    if (marks.size() != m_marks.size()) {
        DBG_REPORT(kDWarn, "There is mismatch of number of nodes");
        ChangeMarks(kAllNodes, kPeoplesMarks, false);
        return true;
    }
    for (int32_t node = 1; node < int32_t(marks.size()); node++)
        if (merge)
            ChangeMarks(node, NodeDebugFlags(marks[node] & kBreakPoints), true);
        else
            SetMarks(node, NodeDebugFlags(marks[node]));
    return true;
}

bool DebuggerState::MergeBreakPoints(const DebuggerState& other, bool replace, OrNull<BreakPointChanged> tell)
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
            for (const NodeDebugFlags flag : {kNodeBreak, kNodeSignalBreak})
                if (const bool on = theirs[node] & flag; (theirs[node] ^ m_marks[node]) & flag && (on || replace))
                    changes.push_back({node, on, flag == kNodeBreak});
        if (changes.empty())
            return false;
        for (const Change& change : changes)
            ChangeMarks(change.node, change.isNode ? kNodeBreak : kNodeSignalBreak, change.on);
        for (int32_t node = 1; replace && !tell && node < int32_t(theirs.size()); node++)
            SetMarks(node, NodeDebugFlags(theirs[node]));  // copies the marks for steps and highlights, too
        m_caller = {};
    }
    for (const Change& change : changes)
        if (tell)
            tell(m_unit, change.node, change.on, change.isNode);
    return true;
}
