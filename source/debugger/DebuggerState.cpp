#include "debugger/DebuggerState.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "debugger/DebugMethods.h"
#include "debugger/DebuggerEvent.h"
#include "debugger/NodeEvents.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/ExecThreadLoop.h"
#include <algorithm>

using namespace fq::jq::remoteobject;

DebuggerState::DebuggerState(Gexon* unit, RDomain rDomain, bool isServer, OrNull<const DebuggerState*> model)
    : ISetDebuggerState(rDomain, isServer), m_unit(unit), m_flags(model ? model->Flags() : kDebugOff), m_marks(model ? model->CopyMarks() : Marks())
{
}

void DebuggerState::ChangeDebugState(DebugStateBits bits, bool on)
{
    // Drops other bits that an observer sends: nothing would ever clear them.
    bits &= kDebugPaused | kDebugStepping | kDebugHiliting;
    const auto old = DebugStateBits(on ? m_flags.fetch_or(bits) : m_flags.fetch_and(~bits));
    const DebugStateBits now = on ? old | bits : old & ~bits;
    if (!(old & kDebugPaused) && now & kDebugPaused)
        Raise(DbgEvent_KQPaused(m_unit));
    else if (old & kDebugPaused && !(now & kDebugPaused))
        Raise(DbgEvent_KQUnpaused(m_unit));
    if (bits & kDebugHiliting && !on && !(now & kDebugStepping))
        ClearHiliteQueue();
}

// -- Held nodes

DebuggerState::Nodes DebuggerState::GetPendingNodes() const
{
    const std::lock_guard lock(m_lock);
    return m_pending;
}

CountedPtr<PendingNode> DebuggerState::FirstPendingNode(int32_t nodeOrAll) const
{
    const std::lock_guard lock(m_lock);
    const auto first = std::ranges::find_if(m_pending, [=](const PendingNode* pending) {
        return nodeOrAll == kAllNodes || pending->nodeToReport == nodeOrAll;
    });
    return first == m_pending.end() ? nullptr : *first;
}

// Returns true if a clump that stops in this unit is held. That needs an observer, or the prospect of one: marks that were set before the
// unit was first observed wait for an observer. A unit without marks of its own isn't held unless it is observed, for instance when a
// person steps into it; nor is a clone, whose marks come from its original.
bool DebuggerState::HoldsNodes() const
{
    constexpr auto kAnyMark = NodeDebugFlags(0xFF);
    return IsObserved() || (!WasObserved() && !ExecUnits().IsCloneKQ(m_unit) && (Flags() || HasMarks(kAnyMark)));
}

void DebuggerState::ExpectElement(int32_t clumpIndex)
{
    const std::lock_guard lock(m_lock);
    m_expected.push_back(clumpIndex);
}

void DebuggerState::DontExpect(int32_t clumpIndex)
{
    const std::lock_guard lock(m_lock);
    (void)IsExpected(clumpIndex);
}

bool DebuggerState::IsExpected(int32_t clumpIndex)
{
    const auto found = std::ranges::find(m_expected, clumpIndex);
    if (found == m_expected.end())
        return false;
    m_expected.erase(found);
    return true;
}

// Inserts a node at the end of the list, or in front if it is the first one that has stopped at a breakpoint. Observers show the first node
// of the list.
void DebuggerState::Insert(const CountedPtr<PendingNode>& node)
{
    const auto isAtBreakPoint = [](const PendingNode* pending) { return (pending->nodeFlags & kBreakPoints) != 0; };
    if (std::ranges::any_of(m_pending, [&](const PendingNode* pending) { return pending->qeIndex == node->qeIndex; }))
        DBG_REPORT(kDWarn, "duplicate qeIndex in Pending Queue");
    const bool isFirst = isAtBreakPoint(node) && std::ranges::none_of(m_pending, isAtBreakPoint);
    m_pending.insert(isFirst ? m_pending.begin() : m_pending.end(), node);
}

static bool IsBeingReset(OrNull<Gexon*> unit, int32_t element)
{
    DSHeader* const header = ExecUnits().GetDSHeader(unit);
    const QElement* const held = header ? QEFromIdx(header, uint32_t(element)) : nullptr;
    return held && held->isBeingStopped;
}

void DebuggerState::EnQPendingNode(const CountedPtr<PendingNode>& node)
{
    const int32_t element = node->qeIndex;
    MgErr err;
    {
        const std::lock_guard lock(m_lock);
        if (IsServer() && !IsExpected(element))
            return;
        err = CodeOf([&] { Insert(node); });
    }
    if (err)
        return FireElement(m_unit, element);  // without memory for the list the clump can't be held
    // A reset, or the end of the last observer, may have emptied the list just before this node was inserted. Checking again afterwards
    // makes sure that the clump is released.
    const bool goesOn = IsServer() && (IsBeingReset(m_unit, element) || !HoldsNodes());
    if (goesOn && CodeOf([&] { CommitMethod(DebugMethod(kFire, {element})); }) && DeletePendingqEIndex(element))
        FireElement(m_unit, element);
}

bool DebuggerState::DeletePendingqEIndex(int32_t clumpIndex)
{
    CountedPtr<PendingNode> node;
    const std::lock_guard lock(m_lock);
    const auto found = std::ranges::find(m_pending, clumpIndex, [](const PendingNode* pending) { return pending->qeIndex; });
    if (found == m_pending.end())
        return false;
    node = *found;
    m_pending.erase(found);
    return true;
}

void DebuggerState::Fire(const std::vector<int32_t>& clumpIndexes)
{
    for (const int32_t element : clumpIndexes)
        if (DeletePendingqEIndex(element))
            FireElement(m_unit, element);
        else
            DBG_REPORT(kDPrintf, "DebuggerState::Fire : Can not find qeIndex to fire" << element);
}

void DebuggerState::ClearPendingQueue()
{
    while (ClearFirstPendingNode()) {
    }
}

bool DebuggerState::ClearFirstPendingNode(int32_t nodeOrAll)
{
    const CountedPtr<PendingNode> first = FirstPendingNode(nodeOrAll);
    if (first && DeletePendingqEIndex(first->qeIndex) && IsServer())
        FireElement(m_unit, first->qeIndex);
    return bool(first);
}

void DebuggerState::SetServerRef(uint32_t refOrNone)
{
    ISetDebuggerState::SetServerRef(refOrNone);
    if (!refOrNone && !IsServer())
        ClearPendingQueue();
}

// -- Highlighting

bool DebuggerState::GetExecHiliteNode(int32_t* node) const
{
    const std::lock_guard lock(m_lock);
    const auto latest = std::find_if(m_pending.rbegin(), m_pending.rend(), [](const PendingNode* pending) { return pending->nodeFlags & kNodeHilite; });
    if (latest == m_pending.rend() || !node)
        return false;
    *node = (*latest)->nodeToShow;
    return true;
}

bool DebuggerState::DoneHiliting(int32_t node)
{
    const std::lock_guard lock(m_lock);
    const auto latest = std::find_if(m_pending.rbegin(), m_pending.rend(), [=](const PendingNode* pending) {
        return pending->nodeToShow == node && pending->nodeFlags & kNodeHilite;
    });
    if (latest == m_pending.rend())
        return false;
    (*latest)->nodeFlags &= ~kNodeHilite;
    return true;
}

void DebuggerState::ClearHiliteQueue()
{
    const std::lock_guard lock(m_lock);
    for (PendingNode* const pending : m_pending)
        pending->nodeFlags &= ~kNodeHilite;
}

void DebuggerState::ShowBreakNodeIdx(int32_t node, Bool32 isNode) { Raise(DbgEvent_ShowBreakObj(m_unit, uint32_t(node), isNode)); }
void DebuggerState::StartHiliting(int32_t lastNodeOrNone) { Raise(DbgEvent_StartHiliting(m_unit, lastNodeOrNone)); }

// -- Calls of units

void DebuggerState::SetTmpBreakPtAtCallerNIdx()
{
    if (DSHeader* const header = ExecUnits().GetDSHeader(m_unit))
        TheDebuggee().SetTmpBreakPtAtCallerNIdx(header);
}

void DebuggerState::SetOpenFPWhenSteppedIn(int32_t node)
{
    if (DSHeader* const header = ExecUnits().GetDSHeader(m_unit))
        TheDebuggee().SetOpenFPWhenSteppedIn(header, node);
}

void DebuggerState::SubKQCall(Bool32 entering, int32_t callerNodeOrNone, int32_t callerRefOrNone)
{
    Raise(DbgEvent_SubKQCall(m_unit, entering, callerNodeOrNone, callerRefOrNone));
    const std::lock_guard lock(m_lock);
    m_caller = entering ? Caller{entering, callerNodeOrNone, callerRefOrNone} : Caller();
}

bool DebuggerState::GetLastCaller(int32_t* callerID, int32_t* node) const
{
    const std::lock_guard lock(m_lock);
    *callerID = m_caller.id;
    *node = m_caller.node;
    return m_caller.id && m_caller.node;
}
