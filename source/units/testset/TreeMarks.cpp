#include "units/testset/TreeMarks.h"
#include "context/ContextIterators.h"
#include "context/JQContext.h"
#include "linker/graph/LinkFlags.h"
#include "linker/graph/LinkRef.h"
#include "units/CallerCalleeIter.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQImports.h"

// -- Link objects

static bool GetsMark(OrNull<const Gexon*> unit) { return !unit || !(unit->HasInstanceOwner() || unit->IsClone()); }

int32_t MarkTreeMembers(Gexon* unit, const TreeMarking& marking)
{
    if (!unit->m_linkObj) {
        DBG_REPORT(kDWarnInternal, "MarkTreeMembersCore: NULL");
        return 0;
    }
    const AutoLinkObjFlags visited(1, AutoLinkObjFlags::kTransient);
    std::vector<LinkObj*> next{unit->m_linkObj};
    int32_t count = 0;
    while (!next.empty()) {
        LinkObj* const object = next.back();
        next.pop_back();
        const Gexon* const itsUnit = GetKQFromLinkObj(object);
        if (object->HasFlags(visited.Mask()) || (itsUnit && itsUnit->Kind() == kPolyKQ && !marking.passesPolymorphicUnits))
            continue;
        object->SetFlags(visited.Mask());
        if (GetsMark(itsUnit) && (!marking.filter || marking.filter(object))) {
            object->SetFlags(marking.bits);
            count++;
        }
        for (AllRefsIterator refs(object->GetRefs()); refs.More(); refs.Next())
            if (LinkObj* const refee = refs.Current()->GetRefee())
                if (!marking.sameContextOnly || refee->Identity().GetContext() == object->Identity().GetContext())
                    next.push_back(refee);
    }
    return count;
}

// -- What a person can see

template <class Visit> static void ForEachUnit(Visit visit)
{
    for (ContextListIter contexts; const JQContext* context = contexts.GetContext(); contexts.NextContext())
        for (Gexon* unit = context->FirstKQ(); unit; unit = unit->m_testSet.next)
            visit(unit);
}

static bool CanBeVisible(const Gexon* unit)
{
    const bool isSystemClone = unit->IsClone() && unit->GetOriginal()->m_persistFlags2 & kKQSystem;
    return !(unit->m_persistFlags2 & kKQVisible) && !isSystemClone && !Component<IJQLibrary>::Get().IsKQHiddenInPackedLibrary(unit);
}

static void ShowWithCallees(Gexon* top)
{
    std::vector<Gexon*> next{top};
    while (!next.empty()) {
        Gexon* const unit = next.back();
        next.pop_back();
        if (!CanBeVisible(unit))
            continue;
        unit->m_persistFlags2 |= kKQVisible;
        for (CalleeListIter it(unit, true); Gexon* callee = it.GetKQ(); it.NextKQ())
            next.push_back(callee);
    }
}

void UpdateVisibleKQFlag()
{
    ForEachUnit([](Gexon* unit) { unit->m_persistFlags2 &= ~kKQVisible; });
    ForEachUnit([](Gexon* unit) {
        if (!CallerListIter(unit, true).GetKQ())
            ShowWithCallees(unit);
    });
}
