// Finds circles of calls that can't run. A chain of calls is judged by the kinds of the units on it. The number of
// chains can double with each level of calls, but there are only eight sets of kinds: so each unit keeps the sets of
// the chains that lead to it.
#include "units/graph/CallCycles.h"
#include "components/IKQLinkerCallbacks.h"
#include "components/IUDClass.h"
#include "core/DebugStream.h"
#include "units/graph/KQToKQLinkRef.h"
#include <map>

namespace {

enum Follow : uint32_t { kDispatchedCalls = 1, kStaticReferences = 2 };
using Units = std::vector<Gexon*>;

Units CallersOf(Gexon* unit, Follow follow)
{
    Units callers;
    if (!unit->m_linkObj)
        return callers;
    if (follow & kDispatchedCalls && unit->IsClassMember())
        Component<IUDClass>::Get().GetDispatchedCallers(unit, &callers);
    callers.insert(callers.end(), unit->m_callers.begin(), unit->m_callers.end());
    if (follow & kStaticReferences)
        for (LinkRefIterator it(unit->m_linkObj->GetRefdBy(), KQToStaticKQLinkRef::kType); it.More(); it.Next())
            if (const auto* const ref = static_cast<KQToStaticKQLinkRef*>(it.Current()); ref->Calls())
                callers.push_back(ref->Caller());
    return callers;
}

// -- Chains of calls

using Kinds = uint8_t;       // a set: the kinds of the units on a chain
using KindSets = uint8_t;    // a set of such sets, with a bit for each
enum Kind : Kinds { kRunsOnce = 1, kPooled = 2, kUnknown = 4 };  // no bit is set if each call has a clone of its own

Kinds KindOf(const Gexon* unit)
{
    if (unit->Kind() == kPolyKQ)
        return kUnknown;
    if (unit->IsClassMember())
        return kPooled;
    if (!unit->IsReentrant())
        return kRunsOnce;
    return unit->m_persistFlags1 & kKQSharedClones ? kPooled : 0;
}

KindSets WithKind(KindSets sets, Kinds kind)
{
    KindSets result = 0;
    for (Kinds set = 0; set < 8; set++)
        if (sets >> set & 1)
            result |= 1 << (set | kind);
    return result;
}

bool CannotRun(Kinds chain) { return !(chain & kUnknown) && (chain == 0 || chain & kRunsOnce); }

class CallGraph {
public:
    CallGraph(Gexon* caller, Gexon* callee);
    bool IsCycle() const { return m_units.contains(m_callee); }
    // Returns whether a chain that leads from the callee over this unit to the caller passes the test.
    template <class Test> bool IsOnChain(Gexon* unit, Test test) const;
    const auto& Units() const { return m_units; }

private:
    struct Unit {
        ::Units callers, callees;
        KindSets down = 0, up = 0;  // the chains from the callee to this unit, and from here to the caller; both include the unit itself
    };
    void Spread(Gexon* start, ::Units Unit::* next, KindSets Unit::* sets);

    Gexon* const m_callee;
    std::map<Gexon*, Unit> m_units;  // the caller, and all units that call it directly or indirectly
};

CallGraph::CallGraph(Gexon* caller, Gexon* callee) : m_callee(callee)
{
    m_units[caller];
    for (::Units todo{caller}; !todo.empty();) {
        Gexon* const unit = todo.back();
        todo.pop_back();
        m_units[unit].callers = CallersOf(unit, kDispatchedCalls);
        for (Gexon* above : m_units[unit].callers) {
            if (!m_units.contains(above))
                todo.push_back(above);
            m_units[above].callees.push_back(unit);
        }
    }
    if (!IsCycle())
        return;
    Spread(callee, &Unit::callees, &Unit::down);
    Spread(caller, &Unit::callers, &Unit::up);
}

void CallGraph::Spread(Gexon* start, ::Units Unit::* next, KindSets Unit::* sets)
{
    m_units[start].*sets = 1 << KindOf(start);
    for (::Units todo{start}; !todo.empty();) {
        const Unit& unit = m_units[todo.back()];
        todo.pop_back();
        for (Gexon* other : unit.*next) {
            KindSets& known = m_units[other].*sets;
            const KindSets all = known | WithKind(unit.*sets, KindOf(other));
            if (all != known)
                todo.push_back(other);
            known = all;
        }
    }
}

template <class Test> bool CallGraph::IsOnChain(Gexon* unit, Test test) const
{
    const Unit& here = m_units.at(unit);
    for (Kinds above = 0; above < 8; above++)
        for (Kinds below = 0; below < 8; below++)
            if (here.down >> above & 1 && here.up >> below & 1 && test(Kinds(above | below)))
                return true;
    return false;
}

// -- Answers

// Returns whether the unit is at fault for such a chain. On a chain of clones only, every unit is; otherwise only the
// units that run once are.
bool IsAtFault(Gexon* unit, Kinds chain)
{
    return CannotRun(chain) && (chain == 0 || KindOf(unit) == kRunsOnce);
}

void MarkCycleUnit(Gexon* unit, Gexon* caller, RecCycleFlags flags)
{
    if (!(flags & (unit == caller ? kPropSelf : kPropOthers)))
        return;
    unit->m_persistFlags2 &= ~kKQFitsItsCallees;
    Component<IKQLinkerCallbacks>::Get().NotifyKQOfChangedLink(unit, nullptr);
    if (unit == caller)
        unit->m_flags5 |= kKQCallsChanged;
}

bool IsCalledFrom(Gexon* callee, Gexon* caller, Follow follow)
{
    std::map<Gexon*, bool> seen;
    for (Units todo{callee}; !todo.empty();) {
        const Units callers = CallersOf(todo.back(), follow);
        todo.pop_back();
        for (Gexon* unit : callers) {
            if (unit == caller)
                return true;
            if (!std::exchange(seen[unit], true))
                todo.push_back(unit);
        }
    }
    return false;
}

}  // namespace

bool IsKQStaticlyCalledFromOtherKQ(Gexon* caller, Gexon* callee) { return IsCalledFrom(callee, caller, Follow(0)); }
bool IsCalledFromForReservation(Gexon* callee, Gexon* caller) { return IsCalledFrom(callee, caller, Follow(kDispatchedCalls | kStaticReferences)); }

bool DetectIllegalRecursiveCycles(Gexon* caller, OrNull<LinkObj*> callee, RecCycleFlags flags)
{
    Gexon* const called = Component<IKQLinkerCallbacks>::Get().GetKQForLinkObj(callee);
    if (!called)
        return false;
    const CallGraph graph(caller, called);
    if (!graph.IsCycle())
        return false;
    const auto isAtFault = [&](Gexon* unit) { return graph.IsOnChain(unit, [=](Kinds chain) { return IsAtFault(unit, chain); }); };
    const bool anyFault = graph.IsOnChain(caller, CannotRun);
    const bool callersFault = isAtFault(caller);
    // Units that are bad anyway are checked again, also on circles that can run: they may have been bad because of
    // this circle.
    const auto isBadOnChain = [&](Gexon* unit) {
        return unit->m_linkObj && unit->m_linkObj->IsSelfBad() && graph.IsOnChain(unit, [](Kinds chain) { return !(chain & kUnknown); });
    };
    Units toMark;  // collected first, because marking changes which units are bad
    for (const auto& [unit, ignored] : graph.Units())
        if (flags & kPropAll && (isAtFault(unit) || isBadOnChain(unit)))
            toMark.push_back(unit);
    for (Gexon* unit : toMark)
        MarkCycleUnit(unit, caller, flags);
    return flags & kReportOnlySelfError ? callersFault : anyFault;
}
