#include "units/testset/TestSet.h"
#include "context/ContextIterators.h"
#include "context/JQContext.h"
#include "exec/dataspace/DataSpace.h"
#include <algorithm>

static bool IsLinked(const Gexon* unit)
{
    const JQContext* context = unit->GetContext();
    return unit->m_nextInTestSet || unit->m_previousInTestSet || unit == context->FirstKQ() || unit == context->LastKQ();
}

// Places grow along the set, with room between neighbours, so that it need not be walked to compare two of them.
constexpr uint64_t kRoom = uint64_t(1) << 32;

static void Renumber(JQContext* context)
{
    uint64_t place = 0;
    for (Gexon* member = context->FirstKQ(); member; member = member->m_nextInTestSet)
        member->m_testSetPlace = place += kRoom;
}

static void TakePlace(Gexon* unit)
{
    const Gexon* const previous = unit->m_previousInTestSet;
    const Gexon* const next = unit->m_nextInTestSet;
    const uint64_t low = previous ? previous->m_testSetPlace : 0;
    const uint64_t high = next ? next->m_testSetPlace : low + 2 * kRoom;
    unit->m_testSetPlace = low + (high - low) / 2;
    if (unit->m_testSetPlace == low)
        Renumber(unit->GetContext());
}

static Gexon* LastCalleeInSet(Gexon* unit)
{
    Gexon* last = nullptr;
    for (int32_t i = 0; i < unit->m_callees.Count(); i++) {
        Gexon* callee = unit->m_callees.At(i);
        if (callee && callee->GetContext() == unit->GetContext() && IsLinked(callee) &&
            (!last || callee->m_testSetPlace > last->m_testSetPlace))
            last = callee;
    }
    return last;
}

static void LinkBehind(Gexon* unit, Gexon* member)  // null: in front of all
{
    JQContext* context = unit->GetContext();
    Gexon* next = member ? member->m_nextInTestSet : context->FirstKQ();
    unit->m_previousInTestSet = member;
    unit->m_nextInTestSet = next;
    if (member)
        member->m_nextInTestSet = unit;
    if (next)
        next->m_previousInTestSet = unit;
    context->SetKQEnds(member ? context->FirstKQ() : unit, next ? context->LastKQ() : unit);
    TakePlace(unit);
}

static std::vector<Gexon*> CallersBefore(Gexon* unit)  // the nearest first
{
    std::vector<Gexon*> callers;
    for (int32_t i = 0; i < unit->m_callers.Count(); i++) {
        Gexon* caller = unit->m_callers.At(i);
        if (caller && caller->GetContext() == unit->GetContext() && IsLinked(caller) && caller->m_testSetPlace < unit->m_testSetPlace)
            callers.push_back(caller);
    }
    std::sort(callers.begin(), callers.end(), [](auto* a, auto* b) { return a->m_testSetPlace > b->m_testSetPlace; });
    return callers;
}

// Each unit moves once in one insertion: those that call each other would go on for ever.
static void Insert(Gexon* unit, uint32_t insertion)
{
    Gexon* callee = LastCalleeInSet(unit);
    LinkBehind(unit, callee);
    unit->m_testSetInsertion = insertion;
    if (!callee)
        return;
    for (Gexon* caller : CallersBefore(unit)) {
        if (caller->m_testSetInsertion == insertion)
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
    Gexon* const next = unit->m_nextInTestSet;
    Gexon* const previous = unit->m_previousInTestSet;
    if (next)
        next->m_previousInTestSet = previous;
    if (previous)
        previous->m_nextInTestSet = next;
    context->SetKQEnds(previous ? context->FirstKQ() : next, next ? context->LastKQ() : previous);
    unit->m_nextInTestSet = unit->m_previousInTestSet = nullptr;
    return true;
}

static bool IsProbeUnitOf(const Gexon* member, const Gexon* unit)
{
    if (!member->m_execution.dataBlock)
        return false;
    const auto* probe = static_cast<const Gexon*>(member->m_execution.dataBlock->Header()->probeUnits);
    while (probe && probe != unit)
        probe = probe->m_nextProbeUnit;
    return probe;
}

bool IsValidKQ(const Gexon* unit)
{
    if (!unit)
        return false;
    for (ContextListIter contexts; const JQContext* context = contexts.GetContext(); contexts.NextContext())
        for (const Gexon* member = context->FirstKQ(); member; member = member->m_nextInTestSet)
            if (member == unit || IsProbeUnitOf(member, unit))
                return true;
    return false;
}

Gexon* FindKQByName(const std::string& name)
{
    return FindKQByIdentity(LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), gMyComputerJQContext, nullptr));
}

bool KQOwnsDataSpace(const Gexon* unit, const DSHeader* header)
{
    const DataSpace* dataSpace = unit->m_execution.dataBlock;
    while (dataSpace && dataSpace->Header() != header)
        dataSpace = dataSpace->Header()->nextClone;
    return dataSpace;
}
