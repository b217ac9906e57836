/*
 * Works out whether a link object is bad and keeps the reports of its dependents in step.
 * TestIfSelfChangedGoodBadState handles a change in the object's own errors and broadcasts only if
 * the outcome differs. A full recalculation runs Start, the collecting step and Finish in that
 * order, linked by kObjRecalcPending: Start sets it, RecalculateSetOfBadSubObjsCore clears it, and
 * Finish refuses to go on while it is set. These steps leave a frozen object's state as it is.
 * RetractBadStateAcrossLinkRef withdraws the bad news that travelled through one reference.
 */
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "linker/graph/LinkRef.h"
#include "linker/state/RecalcLinkObjDeferMgr.h"

static LinkObjBadEnum BadIf(bool bad) { return bad ? kLinkObjBad : kLinkObjGood; }

static MgErr Misused(const char* text)
{
    DBG_REPORT(kDWarn, text);
    return kFailureErr;
}

// -- Own errors

MgErr LinkObj::RecomputeSelfErrors(OrNull<LinkObj*> disregarded)
{
    // SetSelfErrorsCORE fills local variables, so if it throws, the previous report stays whole.
    return CodeOf([&] {
        LinkObjSet objects;
        bool secondary = false;
        const int32_t own = SetSelfErrorsCORE(&objects, &secondary);
        m_errorReport.ownError = own && !IsInert();
        m_errorReport.secondaryError = secondary && !IsInert();
        objects.erase(disregarded);
        m_errorReport.ownErrorObjs.swap(objects);
    });
}

MgErr LinkObj::TestIfSelfChangedGoodBadState(OrNull<LinkObj*> disregarded)
{
    if (GetRealLinkObjForErrReport() != this)
        (void)Misused("Can only call LinkObj::TestIfSelfChangedGoodBadState on real error objects");
    const LettingGo reserve;
    // A pending object gets its own errors from FinishLinkObjErrRecalculation, and a frozen one
    // keeps its state.
    if (HasFlags(kObjRecalcPending | kObjFrozen))
        return kNoErr;
    const bool wasBad = IsSelfBad();
    MgErr err = RecomputeSelfErrors(disregarded);
    if (!err)
        err = ReactInternallyToPossibleSelfStateChange(BadIf(wasBad));
    if (err || IsSelfBad() == wasBad)
        return err;
    return wasBad ? TellRefersIAmGood() : TellRefersIAmBad();
}

// -- The whole state, in three steps: the object takes back everything that it told its refers, collects its bad sub-objects anew, and
// tells the outcome.

MgErr LinkObj::RecalculateGoodBadState()
{
    const LettingGo reserve;
    // It isn't deferring yet: StartLinkObjErrRecalculation calls Defer, and the destructor resumes
    // on each way out.
    RecalcLinkObjDeferMgr manager;
    bool wasBad = false;
    MgErr err = StartLinkObjErrRecalculation(&manager, &wasBad);
    if (!err)
        err = RecalculateSetOfBadSubObjs();
    if (!err)
        err = FinishLinkObjErrRecalculation(&manager, wasBad);
    return err;
}

MgErr LinkObj::StartLinkObjErrRecalculation(RecalcLinkObjDeferMgr* manager, OrNull<bool*> wasBad)
{
    const bool before = IsSelfBad();
    if (wasBad)
        *wasBad = before;
    if (GetRealLinkObjForErrReport() != this)
        return Misused("Can only call LinkObj::StartLinkObjErrRecalculation on real error objects");
    if (HasFlags(kObjFrozen))
        return kNoErr;
    manager->Defer();
    LinkObjSet badSubObjs;
    // The members are copied before any news goes out, because the redo below makes this object
    // drop them from its own set.
    MgErr err = CodeOf([&] {
        badSubObjs = m_errorReport.badSubObjs.Members();
        m_errorReport.snapshot = badSubObjs;
    });
    if (!err && before)
        err = TellRefersIAmGood();
    // Withdraws each bad sub-object from the refers, except where they reach it by another way.
    // Example: B uses A, C uses both, A is bad and B is recalculated. The bad news from A marks C
    // directly while B is shut out; then B forgets A, and its good news stops at C, which rightly
    // keeps A.
    if (!err)
        err = ConstructAndRedoTell(nullptr, false, &badSubObjs, nullptr, this, nullptr, nullptr);
    // Set only now, because HandleSubObjStateChange ignores news for a pending object, and this
    // one had to pass on the good news above. The report is emptied after an error too.
    SetFlags(kObjRecalcPending);
    m_errorReport.ownError = m_errorReport.secondaryError = false;
    m_errorReport.ownErrorObjs.clear();
    m_errorReport.badSubObjs.Clear();
    return err;
}

MgErr LinkObj::RecalculateSetOfBadSubObjsCore(OrNull<LinkObjSet*> needToRedo)
{
    LinkObj* real = GetRealLinkObjForErrReport();
    if (!real)
        return Misused("Missing real link obj in LinkObj::RecalculateSetOfBadSubObjsCore");
    if (real->HasFlags(kObjFrozen))
        return kNoErr;
    // This has to precede the collecting: the bad objects arrive through HandleSubObjStateChange,
    // which would drop them while the flag is set. The real object may be a different one, so both
    // are cleared.
    real->ClearFlags(kObjRecalcPending);
    ClearFlags(kObjRecalcPending);
    return RecalculateSetOfBadSubObjsCoreCore(kAllBadObjs, needToRedo);
}

MgErr LinkObj::RecalculateSetOfBadSubObjsCoreCore(WhichBadObjs which, OrNull<LinkObjSet*> needToRedo)
{
    LinkObjSet own;
    if (!needToRedo)
        needToRedo = &own;
    MgErr err = AddRefeesSubObjsToNeedToRedoSet(which, needToRedo);
    if (!err)
        err = AllowAliasesToExtendNeedToRedoSet(which, needToRedo);
    // Without an object, withSubObjs has no effect, and exactly the members of needToRedo are sent
    // to this object, which also passes them on to its refers.
    return err ? err : ConstructAndTellReferBad(this, nullptr, true, needToRedo, nullptr);
}

MgErr LinkObj::FinishLinkObjErrRecalculation(RecalcLinkObjDeferMgr* manager, bool wasBad)
{
    if (GetRealLinkObjForErrReport() != this)
        return Misused("Can only call LinkObj::FinishLinkObjErrRecalculation on real error objects");
    m_errorReport.snapshot.clear();
    if (HasFlags(kObjFrozen))
        return kNoErr;
    if (HasFlags(kObjRecalcPending)) {
        DBG_REPORT(kDWarn, "No one ever called RecalculateSetOfBadSubObjs for " << Identity());
        return kFailureErr;
    }
    MgErr err = RecomputeSelfErrors(nullptr);
    if (!err)
        err = ReactInternallyToPossibleSelfStateChange(BadIf(wasBad));
    if (!err)
        err = ReactInternallyToPossibleSubObjStateChange(nullptr, BadIf(wasBad), BadIf(!m_errorReport.badSubObjs.Members().empty()));
    // Only the object's own badness is still untold, as its bad sub-objects were passed on while
    // they were collected. With one bad sub-object and no own error, IsSelfBad is false and IsBad
    // true, so neither branch runs.
    if (!err && IsSelfBad())
        return TellRefersIAmBad();
    if (!err && !IsBad())
        manager->SetRecalcOnResume();
    return err;
}

// -- Collecting bad objects

MgErr LinkObj::AddRefeesSubObjsToNeedToRedoSet(WhichBadObjs, LinkObjSet* needToRedo)
{
    if (!GetRealLinkObjForErrReport())
        return Misused("Missing real link obj in LinkObj::AddRefeesSubObjsToNeedToRedoSet");
    for (AllRefsIterator refs(GetRefs()); refs.More(); refs.Next())
        if (MgErr err = refs.Current()->AddRefeeSubObjsToNeedToRedoSet(true, needToRedo))
            return err;
    // Badness can also flow from refer to refee, so the references that point to this object are
    // asked as well.
    for (AllRefsIterator refs(GetRefdBy()); refs.More(); refs.Next())
        if (MgErr err = refs.Current()->AddRefeeSubObjsToNeedToRedoSet(false, needToRedo))
            return err;
    return kNoErr;
}

MgErr LinkRef::AddRefeeSubObjsToNeedToRedoSet(bool fromReferSide, LinkObjSet* needToRedo) const
{
    if (!(fromReferSide ? DoesBadRefeeCauseBadRefer() : DoesBadReferCauseBadRefee()))
        return kNoErr;
    LinkObj* neighbour = fromReferSide ? GetRefee() : GetRefer();
    LinkObj* real = neighbour ? neighbour->GetRealLinkObjForErrReport() : nullptr;
    return real ? real->AddBadSubObjsAndSelfToSet(needToRedo) : kNoErr;
}

MgErr LinkObj::AddBadSubObjsAndSelfToSet(LinkObjSet* needToRedo) const
{
    return CodeOf([&] {
        const LinkObjSet& below = m_errorReport.badSubObjs.Members();
        needToRedo->insert(below.begin(), below.end());
        // Owner() supplies this object as a non-const pointer, which a const method can't get from
        // this.
        if (IsSelfBad())
            needToRedo->insert(m_errorReport.badSubObjs.Owner());
    });
}

MgErr LinkObj::ConstructSetOfBadSubObjs(OrNull<LinkObj*> object, bool withSubObjs, OrNull<const LinkObjSet*> extra, LinkObjSet* out)
{
    if (!out)
        return Misused("Do not pass NULL needToRedoPtr to LinkObj::ConstructSetOfBadSubObjs");
    return CodeOf([&] {
        // The set is emptied first, so extra must not be the same set as out.
        out->clear();
        if (object && withSubObjs)
            *out = object->m_errorReport.badSubObjs.Members();
        if (object && object->IsSelfBad())
            out->insert(object);
        if (extra)
            out->insert(extra->begin(), extra->end());
    });
}

MgErr LinkObj::ConstructAndTellReferBad(LinkObj* refer, OrNull<LinkObj*> object, bool withSubObjs, OrNull<const LinkObjSet*> extra,
                                        OrNull<LinkObjSet*> out)
{
    LinkObjSet own;
    LinkObjSet& bad = out ? *out : own;
    MgErr err = ConstructSetOfBadSubObjs(object, withSubObjs, extra, &bad);
    for (auto member = bad.begin(); !err && member != bad.end(); ++member) {
        gGoodBadPassCount++;  // news about each member has to reach the same objects again
        err = CodeOf([&] { return refer->HandleSubObjStateChange(*member, kLinkObjBad); });
    }
    return err;
}

MgErr LinkObj::ConstructAndRedoTell(OrNull<LinkObj*> object, bool withSubObjs, OrNull<const LinkObjSet*> extra,
                                    OrNull<const LinkObjSet*> alreadyHandled, OrNull<LinkObj*> refer, OrNull<LinkRef*> ref, OrNull<LinkObjSet*> out)
{
    LinkObjSet own;
    LinkObjSet& bad = out ? *out : own;
    if (MgErr err = ConstructSetOfBadSubObjs(object, withSubObjs, extra, &bad))
        return err;
    if (alreadyHandled)
        for (LinkObj* handled : *alreadyHandled)
            bad.erase(handled);
    return RedoTellRefersForEach(bad, refer, ref);
}

MgErr RetractBadStateAcrossLinkRef(LinkRef* ref)
{
    LinkObj* refee = ref->GetRefee() ? ref->GetRefee()->GetRealLinkObjForErrReport() : nullptr;
    if (!refee)
        return kNoErr;
    LinkObjSet handled;
    if (ref->DoesBadRefeeCauseBadRefer())
        if (MgErr err = LinkObj::ConstructAndRedoTell(refee, true, nullptr, nullptr, nullptr, ref, &handled))
            return err;
    LinkObj* refer = ref->GetRefer()->GetRealLinkObjForErrReport();
    if (!ref->DoesBadReferCauseBadRefee() || !refer)
        return kNoErr;
    // What the first pass has redone is left out here, because it already told both ends of a
    // reference that works both ways. If the first pass handled {A, B} and the refer's set is now
    // {B, C}, only C is redone.
    return LinkObj::ConstructAndRedoTell(refer, true, nullptr, &handled, nullptr, ref, nullptr);
}
