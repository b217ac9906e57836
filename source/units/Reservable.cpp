// Decides which units can be reserved. While a unit runs by itself it can't be called: its callers are bad until it
// is idle again.
#include "components/IKQLinkerCallbacks.h"
#include "core/DebugStream.h"
#include "exec/calls/CallChain.h"
#include "exec/dataspace/DataSpace.h"
#include "units/CallerCalleeIter.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/KQDisposal.h"
#include "units/KQImports.h"
#include "units/KQReservation.h"
#include <algorithm>

static bool Calls(const LinkRef* staticRef) { return static_cast<const KQToStaticKQLinkRef*>(staticRef)->Calls(); }

static void MarkSubKQNotReservable(Gexon* unit)
{
    if (unit->m_execution.IsSubKQNotReservable())
        return;
    unit->m_execution.SetSubKQNotReservable(true);
    ChgKQState(unit, true);
}

static bool IsIdle(Gexon* unit)
{
    const bool isActive = HasOwnRun(unit->m_execution.GetKQExecState());
    const bool isReentrantOriginal = unit->IsReentrant() && !unit->IsClone();
    return !isActive || isReentrantOriginal || bool(unit->m_instrState & kKQNoPatching);
}

static bool ClonesAreIdle(Gexon* callee, const Gexon* caller)
{
    if (!callee->m_clones) {
        DBG_REPORT(kDPrintf, "why no clones??");
        return true;
    }
    if (callee->m_clonePool)
        return std::ranges::all_of(*callee->m_clones, [=](Gexon* clone) { return clone->m_clone.caller != caller || IsIdle(clone); });
    for (Gexon* clone = caller->m_calledClones; clone; clone = clone->m_clone.next)
        if (clone->m_clone.original == callee && !IsIdle(clone))
            return false;
    return true;
}

static bool CalleesAreIdle(Gexon* unit)
{
    for (CalleeListIter it(unit->GetOriginal()); Gexon* const callee = it.GetKQ(); it.NextKQ())
        if (!(callee->IsReentrant() ? ClonesAreIdle(callee, unit) : IsIdle(callee)))
            return false;
    return true;
}

static bool StaticRefeesAreIdle(const Gexon* unit)
{
    if (!unit->m_linkObj)
        return true;
    for (LinkRefIterator it(unit->m_linkObj->GetRefs(), kStaticRef); it.More(); it.Next()) {
        Gexon* const refee = Component<IKQLinkerCallbacks>::Get().GetKQForLinkObj(it.Current()->GetRefee());
        if (refee && Calls(it.Current()) && !IsIdle(refee))
            return false;
    }
    return true;
}

void UpdateKQReservation(Gexon* unit)
{
    if (!CalleesAreIdle(unit) || !StaticRefeesAreIdle(unit))
        return;
    unit->m_execution.SetSubKQNotReservable(false);
    ChgKQState(unit, false);
}

using Apply = void (*)(Gexon*);

static void ApplyToStaticReferrers(Gexon* unit, Apply apply)
{
    if (!unit->m_linkObj)
        return;
    IKQLinkerCallbacks& linker = Component<IKQLinkerCallbacks>::Get();
    for (LinkRefIterator it(unit->m_linkObj->GetRefdBy(), kStaticRef); it.More(); it.Next()) {
        Gexon* const refer = linker.GetKQForLinkObj(it.Current()->GetRefer());
        if (refer && refer != unit && Calls(it.Current()) && !linker.IsKQStaticlyCalledFromOtherKQ(refer, unit))
            apply(refer);
    }
}

static void ApplyToCallers(Gexon* unit, bool onlyStatic, Apply apply)
{
    IEditor& editor = Component<IEditor>::Get();
    editor.DeferErrWinUpdates();
    if (unit->IsClone()) {
        if (unit->m_clone.caller)
            apply(unit->m_clone.caller);
        else
            DBG_REPORT(kDPrintf, "no myCaller, is this correct??");
    } else if (!unit->IsReentrant()) {
        if (!onlyStatic)
            for (CallerListIter it(unit); Gexon* const caller = it.GetKQ(); it.NextKQ())
                apply(caller);
        ApplyToStaticReferrers(unit, apply);
    }
    editor.ResumeErrWinUpdates();
}

static LinkIdentity IdentityOf(OrNull<const Gexon*> program) { return program ? program->GetOriginal()->m_identity : LinkIdentity(); }

// The note is taken here, because other runs may begin while this one gets ready.
void NoteStarter(Gexon* unit)
{
    const Gexon* const starter = std::exchange(gStarter, nullptr);
    DataSpace* const own = starter ? starter->m_execution.dataBlock : nullptr;
    const DataSpace* const top = own ? FindTopLevelDataSpace(own, false, nullptr) : nullptr;
    unit->m_startedBy = {IdentityOf(starter), IdentityOf(top ? top->Header()->unit : nullptr)};
}

void KQNotReservable(Gexon* unit)
{
    constexpr int16_t kAlwaysCallable = 10;
    NoteStarter(unit);
    ApplyToCallers(unit, unit->Kind() == kAlwaysCallable, MarkSubKQNotReservable);
}

void KQReservable(Gexon* unit) { ApplyToCallers(unit, false, UpdateKQReservation); }

void MarkKQBad(Gexon* unit)
{
    if (unit->m_linkObj)
        Component<IRTProtocol>::Get().PostRJQDocMod(static_cast<DownLoadableLinkObj*>(unit->m_linkObj));
    unit->SetExecState(kKQBad, true);
    if (unit->m_execution.GetKQFreeRun() && !(unit->m_instrState & kKQEditing))
        unit->m_execution.SetKQFreeRun(false);
}
