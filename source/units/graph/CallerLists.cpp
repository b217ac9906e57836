/*
 * Keeps the two lists that record a call, m_callees of the caller and m_callers of the callee, and
 * what depends on them: the order of the test set, the flag kKQSubKQNotReservable and the callee's
 * priority. A pair of units stands in the lists once, however many references connect them. So
 * before a reference is unlinked, CallsBeside finds out what other calls remain, and
 * UnlinkCallerFromCallee drops the pair only if none do.
 */
#include "components/IContextProfiler.h"
#include "components/IEditor.h"
#include "exec/interfaces/IExecKQ.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/KQReservation.h"
#include "units/testset/TestSet.h"
#include <algorithm>

// Returns whether the caller calls the callee. Both have a list of such calls, and the shorter one is searched:
// thousands may call the same unit.
static bool Calls(const Gexon* caller, const Gexon* callee)
{
    const auto has = [](const GenericList<Gexon*>& units, const Gexon* unit) { return std::ranges::find(units, unit) != units.end(); };
    return caller->m_callees.Count() < callee->m_callers.Count() ? has(caller->m_callees, callee) : has(callee->m_callers, caller);
}

// Moves both units in the test set, where each unit stands behind all that it calls: first the callee is added again,
// then the caller.
static void MoveBehindCallee(Gexon* caller, Gexon* callee)
{
    // If the caller isn't in the test set, the callee isn't moved either.
    if (!RemoveKQFromTestSet(caller))
        return;
    if (RemoveKQFromTestSet(callee))
        AddKQToTestSet(callee);
    AddKQToTestSet(caller);
}

void LinkCallerToCallee(Gexon* caller, Gexon* callee)
{
    if (!Calls(caller, callee)) {
        OrThrow(caller->m_callees.Insert(callee, kListEnd));
        // Both lists must agree, because Calls searches just one of them. If the second insertion
        // fails, the first is undone before the error is thrown.
        if (const MgErr err = callee->m_callers.Insert(caller, kListEnd)) {
            caller->RemoveCallee(callee);
            OrThrow(err);
        }
        Component<IEditor>::Get().PostBuildKQHierEvt();
        Component<IContextProfiler>::Get().ProfLinkUpdate(caller, callee);
    }
    MoveBehindCallee(caller, callee);
    if (!(caller->m_persistFlags1 & kKQSubKQNotReservable) && !callee->MayPatchNow())
        MarkKQPersistFlags(caller, kKQSubKQNotReservable);
}

static bool IsOtherCall(const LinkRef* ref, const KQToKQLinkRef* than)
{
    return ref != than && !ref->InheritsFrom(KQToStaticKQLinkRef::kType);
}

RemainingCalls CallsBeside(const KQToKQLinkRef* ref, const LinkObj* callee)
{
    const auto hasSiblings = [](QuadChar kind) { return kind == kCallRef || kind == kProgramReturnRef || kind == kPolyRef; };
    RemainingCalls remaining{};
    for (LinkRefIterator it(ref->GetRefer()->GetRefs(), KQToKQBaseLinkRef::kType); it.More(); it.Next()) {
        const LinkRef* const other = it.Current();
        if (!IsOtherCall(other, ref))
            continue;
        remaining.fromCaller |= other->GetRefee() == callee;
        // Example: ref is a kCallRef. A kPolyRef with the same identity sets ofOtherKind, whether
        // or not it is bound to the callee. A second kCallRef doesn't, but sets fromCaller if its
        // target is the callee.
        remaining.ofOtherKind |= hasSiblings(ref->GetType()) && hasSiblings(other->GetType()) && other->GetType() != ref->GetType() &&
                                 other->Identity() == ref->Identity();
    }
    return remaining;
}

void ReconsiderAfterUnlink(Gexon* caller, Gexon* callee)
{
    const LinkObj* const object = caller->m_linkObj;
    // The flag is worked out again only if this callee may not be patched now, which is the
    // condition under which LinkCallerToCallee sets it. A caller that is itself going away is left
    // alone.
    if (caller->m_persistFlags1 & kKQSubKQNotReservable && object && !object->HasFlags(kObjBeingRemoved) &&
        !(caller->m_flags3 & kKQLeaving) && !callee->MayPatchNow())
        UpdateKQReservation(caller);
}

void UnlinkCallerFromCallee(Gexon* callee, Gexon* caller, RemainingCalls remaining)
{
    if (!remaining.ofOtherKind && !remaining.fromCaller) {
        if (Calls(caller, callee)) {
            caller->RemoveCallee(callee);
            callee->RemoveCaller(caller);
            Component<IEditor>::Get().PostBuildKQHierEvt();
            Component<IContextProfiler>::Get().ProfUnlinkUpdate(caller, callee);
        }
        ReconsiderAfterUnlink(caller, callee);
    }
    if (!callee->m_callers.Count())  // otherwise the priority stays as the other callers need it
        callee->m_execution.AdjustPriority();
}
