#include "units/TestSet.h"
#include "context/ContextIterators.h"
#include "context/JQContext.h"
#include "exec/dataspace/DataSpace.h"

static bool IsLinked(const Gexon* unit)
{
    const JQContext* context = unit->GetContext();
    return unit->m_nextInTestSet || unit->m_previousInTestSet || unit == context->FirstKQ() || unit == context->LastKQ();
}

// Marks units, so that a walk over the set knows them at once.
static uint32_t NewStamp()
{
    static uint32_t stamp = 0;
    return ++stamp ? stamp : ++stamp;
}

static Gexon* LastCalleeInSet(Gexon* unit)
{
    const uint32_t stamp = NewStamp();
    int32_t missing = 0;
    for (int32_t i = 0; i < unit->m_callees.Count(); i++) {
        Gexon* callee = unit->m_callees.At(i);
        if (!callee || callee->m_testSetStamp == stamp || callee->GetContext() != unit->GetContext() || !IsLinked(callee))
            continue;
        callee->m_testSetStamp = stamp;
        missing++;
    }
    Gexon* last = nullptr;
    for (Gexon* member = unit->GetContext()->FirstKQ(); member && missing > 0; member = member->m_nextInTestSet) {
        if (member->m_testSetStamp != stamp)
            continue;
        last = member;
        missing--;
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
}

static std::vector<Gexon*> CallersBefore(Gexon* unit)
{
    const uint32_t stamp = NewStamp();
    for (int32_t i = 0; i < unit->m_callers.Count(); i++)
        if (Gexon* caller = unit->m_callers.At(i))
            caller->m_testSetStamp = stamp;
    std::vector<Gexon*> callers;
    for (Gexon* member = unit->m_previousInTestSet; member; member = member->m_previousInTestSet)
        if (member->m_testSetStamp == stamp)
            callers.push_back(member);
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
    Insert(unit, NewStamp());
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
