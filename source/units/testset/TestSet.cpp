#include "units/testset/TestSet.h"
#include "context/ContextLists.h"
#include "context/JQContext.h"
#include "exec/dataspace/DataSpaceChain.h"
#include <algorithm>

static bool IsLinked(const Gexon* unit)
{
    const JQContext* context = unit->GetContext();
    return unit->m_testSet.next || unit->m_testSet.previous || unit == context->FirstKQ() || unit == context->LastKQ();
}

// Places grow along the set, with room between neighbours, so that two units can be compared without walking the set.
// The first unit gets a place in the middle: most units join in front of all others, and some at the end.
constexpr uint64_t kRoom = uint64_t(1) << 32, kMiddle = uint64_t(1) << 63;

static void Renumber(JQContext* context)
{
    uint64_t place = kMiddle;
    for (Gexon* member = context->FirstKQ(); member; member = member->m_testSet.next)
        member->m_testSet.place = place += kRoom;
}

// Moves the units behind the given one apart, and as few as possible: thousands may call the same unit, and each
// joins right behind it. The more units it moves, the more room it makes, so that it is seldom needed again.
static void MoveApart(const Gexon* unit)
{
    const uint64_t start = unit->m_testSet.place;
    Gexon* const first = unit->m_testSet.next;  // it has no place yet
    const Gexon* end = first->m_testSet.next;
    uint64_t count = 1;
    for (; end && end->m_testSet.place - start <= count * count; end = end->m_testSet.next)
        count++;
    const uint64_t room = end ? (end->m_testSet.place - start) / (count + 1) : kRoom;
    if (room > (UINT64_MAX - start) / (count + 1))
        return Renumber(first->GetContext());
    uint64_t place = start;
    for (Gexon* member = first; member != end; member = member->m_testSet.next)
        member->m_testSet.place = place += room;
}

static void TakePlace(Gexon* unit)
{
    const Gexon* const previous = unit->m_testSet.previous;
    const Gexon* const next = unit->m_testSet.next;
    const uint64_t low = previous ? previous->m_testSet.place : (next ? next->m_testSet.place : kMiddle) - 2 * kRoom;
    const uint64_t high = next ? next->m_testSet.place : low + 2 * kRoom;
    const uint64_t place = unit->m_testSet.place = low + (high - low) / 2;
    if (place > low && place < high)
        return;
    if (previous)
        MoveApart(previous);
    else
        Renumber(unit->GetContext());  // no free numbers are left
}

static Gexon* LastCalleeInSet(Gexon* unit)
{
    Gexon* last = nullptr;
    for (int32_t i = 0; i < unit->m_callees.Count(); i++) {
        Gexon* callee = unit->m_callees.At(i);
        if (callee && callee->GetContext() == unit->GetContext() && IsLinked(callee) &&
            (!last || callee->m_testSet.place > last->m_testSet.place))
            last = callee;
    }
    return last;
}

static void LinkBehind(Gexon* unit, OrNull<Gexon*> member)  // null puts it in front of all
{
    JQContext* context = unit->GetContext();
    Gexon* next = member ? member->m_testSet.next : context->FirstKQ();
    unit->m_testSet.previous = member;
    unit->m_testSet.next = next;
    if (member)
        member->m_testSet.next = unit;
    if (next)
        next->m_testSet.previous = unit;
    context->SetKQEnds(member ? context->FirstKQ() : unit, next ? context->LastKQ() : unit);
    TakePlace(unit);
}

static std::vector<Gexon*> CallersBefore(Gexon* unit)  // sorted, the nearest first
{
    std::vector<Gexon*> callers;
    for (int32_t i = 0; i < unit->m_callers.Count(); i++) {
        Gexon* caller = unit->m_callers.At(i);
        if (caller && caller->GetContext() == unit->GetContext() && IsLinked(caller) && caller->m_testSet.place < unit->m_testSet.place)
            callers.push_back(caller);
    }
    std::sort(callers.begin(), callers.end(), [](auto* a, auto* b) { return a->m_testSet.place > b->m_testSet.place; });
    return callers;
}

// Inserts the unit and moves its callers. Each unit moves only once in one insertion: units that call each other
// would otherwise move for ever.
static void Insert(Gexon* unit, uint32_t insertion)
{
    Gexon* callee = LastCalleeInSet(unit);
    LinkBehind(unit, callee);
    unit->m_testSet.insertion = insertion;
    if (!callee)
        return;
    for (Gexon* caller : CallersBefore(unit)) {
        if (caller->m_testSet.insertion == insertion)
            continue;
        RemoveKQFromTestSet(caller);
        Insert(caller, insertion);
    }
}

void AddKQToTestSet(Gexon* unit)
{
    if (!unit->GetContext()) {
        DBG_REPORT(kDWarnInternal, "KQ doesn't have jqContext field set properly");
        return;
    }
    if (IsLinked(unit)) {
        DBG_REPORT(kDWarnInternal, unit << " already on TestSet");
        return;
    }
    static uint32_t insertions = 0;
    Insert(unit, ++insertions);
}

bool RemoveKQFromTestSet(Gexon* unit)
{
    JQContext* context = unit->GetContext();
    if (!context || !IsLinked(unit))
        return false;
    Gexon* const next = unit->m_testSet.next;
    Gexon* const previous = unit->m_testSet.previous;
    if (next)
        next->m_testSet.previous = previous;
    if (previous)
        previous->m_testSet.next = next;
    context->SetKQEnds(previous ? context->FirstKQ() : next, next ? context->LastKQ() : previous);
    unit->m_testSet.next = unit->m_testSet.previous = nullptr;
    return true;
}

static bool IsProbeUnitOf(const Gexon* member, const Gexon* unit)
{
    if (!member->m_execution.dataBlock)
        return false;
    const auto* probe = static_cast<const Gexon*>(member->m_execution.dataBlock->Header()->probeUnits);
    while (probe && probe != unit)
        probe = probe->m_probe.next;
    return probe;
}

// Returns the context before that place in the present list; null if there is none.
static const JQContext* ContextBefore(size_t* place)
{
    ContextLists& lists = TheContextLists();
    const std::lock_guard lock(lists.lock);
    *place = std::min(*place, lists.contexts.size());
    return *place ? lists.contexts[--*place] : nullptr;
}

// Returns whether the test holds for any loaded unit. It allocates no memory: a caller that delivers something to a
// unit, such as a clump that is held there, would lose it if there was none. It begins with the last context: when
// one closes meanwhile only those behind it move, so none is left out.
template <class Test> static bool AnyLoadedKQ(Test test)
{
    for (size_t place = SIZE_MAX; const JQContext* const context = ContextBefore(&place);)
        for (const Gexon* member = context->FirstKQ(); member; member = member->m_testSet.next)
            if (test(member))
                return true;
    return false;
}

bool IsValidKQ(OrNull<const Gexon*> unit)
{
    const auto isMember = [=](const Gexon* member) { return member == unit; };  // most units are members, and this test is quick
    return unit && (AnyLoadedKQ(isMember) || AnyLoadedKQ([=](const Gexon* member) { return IsProbeUnitOf(member, unit); }));
}

bool IsLiveDataSpace(OrNull<const DataSpace*> dataSpace)
{
    return dataSpace && AnyLoadedKQ([=](const Gexon* member) { return IsInChain(dataSpace, member->m_execution.dataBlock); });
}

Gexon* FindKQByName(const std::string& name) { return FindKQByName(QualifiedName(name), gMyComputerJQContext); }

bool KQOwnsDataSpace(const Gexon* unit, const DSHeader* header)
{
    return FindDataSpace(unit->m_execution.dataBlock, [=](const DataSpace* each) { return each->Header() == header; });
}
