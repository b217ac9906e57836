#include "debugger/NodeEvents.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "debugger/DebuggerEvent.h"
#include "debugger/KQDebugger.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/interfaces/IJQManager.h"
#include "exec/systems/ExecThreadLoop.h"
#include <algorithm>
#include <atomic>
#include <optional>

namespace {

// A clump that stopped at a node, until the main loop handles it. It has a copy of the arguments, since the data space that contains them
// may be deleted first.
struct HeldClump {
    SingleNodeExecRec event;
    SStepArgs args;
    uint32_t number;  // numbers follow the order of arrival
};

class HeldClumps {
public:
    void Open(bool open)
    {
        const std::lock_guard lock(m_lock);
        m_isOpen = open;
        m_clumps.clear();
        m_any = false;
    }

    // Returns false if the clump has to continue. A reset marks the clump first and then empties this list, so either the mark is seen here
    // or the reset finds the clump.
    bool Add(const SingleNodeExecRec& event, const QElement* clump)
    {
        const std::lock_guard lock(m_lock);
        if (!m_isOpen || clump->isBeingStopped)
            return false;
        const MgErr err = CodeOf([&] { m_clumps.push_back({event, *event.args, m_nextNumber++}); });
        m_any = !m_clumps.empty();
        return !err;
    }

    uint32_t NextNumber()
    {
        const std::lock_guard lock(m_lock);
        return m_nextNumber;
    }
    std::optional<HeldClump> TakeFirst() { return TakeFirstOf([](const HeldClump&) { return true; }); }
    template <class Condition> std::optional<HeldClump> TakeFirstOf(Condition condition)
    {
        const std::lock_guard lock(m_lock);
        const auto first = std::ranges::find_if(m_clumps, condition);
        if (first == m_clumps.end())
            return std::nullopt;
        const HeldClump clump = *first;
        m_clumps.erase(first);
        m_any = !m_clumps.empty();
        return clump;
    }

    // Needs no lock: a thread that adds a clump triggers the main loop afterwards.
    bool Any() const { return m_any.load(std::memory_order_relaxed); }

private:
    Lock<"NodeEvents"> m_lock;
    std::vector<HeldClump> m_clumps;
    uint32_t m_nextNumber = 0;
    bool m_isOpen = false;
    std::atomic<bool> m_any = false;
};
constinit HeldClumps gHeldClumps;

CountedPtr<PendingNode> MakeNode(const HeldClump& clump)
{
    const CountedPtr node = new PendingNode(clump.event, clump.args);
    Component<IDebuggee>::Get().GetKQCallStack(ExecUnits().GetDSHeader(clump.event.unit), node->callers);
    return node;
}

void Handle(const HeldClump& clump)
{
    const SingleNodeExecRec& event = clump.event;
    DSHeader* const header = ExecUnits().IsValidKQ(event.unit) ? ExecUnits().GetDSHeader(event.unit) : nullptr;
    if (!header)
        return;
    // The marks may have changed since the clump stopped: if the unit was told to continue, it must not stop for a step any more.
    const NodeDebugFlags marks = Component<IDebuggee>::Get().SStepFlag(header, clump.args.node);
    const bool isWatched = event.breaks || marks & (kNodeStep | kNodeHilite), stops = event.breaks || (event.stops && marks & kNodeStep);
    auto* const debugger = dynamic_cast<KQDebugger*>(ExecUnits().GetDebugger(event.unit));
    CountedPtr<PendingNode> node;
    if (isWatched && debugger && debugger->HoldsNodes())
        (void)CodeOf([&] { node = MakeNode(clump); });  // without memory the clump isn't held
    if (node)
        debugger->HandleSingleNodeExecEvent(node, stops, event.breaks);
    else
        FireElement(event.unit, event.element);
}

}  // namespace

void FireElement(OrNull<Gexon*> unit, uint32_t clumpIndex)
{
    if (DSHeader* const header = ExecUnits().GetDSHeader(unit))
        (void)Component<IDebuggee>::Get().Fire(header, clumpIndex);  // Fire reports its own errors
}

void HandOverNode(const SingleNodeExecRec& event)
{
    DSHeader* const header = ExecUnits().GetDSHeader(event.unit);
    const QElement* const clump = header ? QEFromIdx(header, event.element) : nullptr;
    if (clump && gHeldClumps.Add(event, clump))
        Component<IJQManager>::Get().TriggerBGAppTasks();
    else
        FireElement(event.unit, event.element);
}

// Releases only the clumps that are held at the moment of the call: one that continues may reach its next breakpoint at once, and has to
// stop there.
void FireNodesOf(const Gexon* unit)
{
    const auto isMeant = [=, end = gHeldClumps.NextNumber()](const HeldClump& clump) {
        return clump.event.unit == unit && int32_t(clump.number - end) < 0;
    };
    while (const std::optional<HeldClump> clump = gHeldClumps.TakeFirstOf(isMeant))
        FireElement(clump->event.unit, clump->event.element);
}

bool DebuggerHasPendingWork() { return gHeldClumps.Any(); }

void DebuggerDoPendingWork()
{
    constexpr int kEachTurn = 4;
    for (int i = 0; i < kEachTurn && gHeldClumps.Any(); i++) {
        const std::optional<HeldClump> clump = gHeldClumps.TakeFirst();
        if (!clump)
            return;
        Handle(*clump);
    }
}

void InitSingleNodeExecRecord() { gHeldClumps.Open(true); }

void UninitKQDebuggerSupport()
{
    gHeldClumps.Open(false);
    if (const int32_t left = DebuggerEvent::gNumDebuggerEvent)
        DBG_REPORT(kDWarn, "Leaking DebuggerEvent::gNumDebuggerEvent = " << uint32_t(left));
    if (const int32_t left = PendingNode::gNPendingNodes)
        DBG_REPORT(kDWarn, "Leaking PendingNode::gNPendingNode = " << uint32_t(left));
}
