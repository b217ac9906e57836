/*
 * Gives a link object a new identity and brings its references along, or detaches them if they are
 * not to follow. UpdateName runs the whole sequence: bookkeeping of states, preparation of the
 * references, then UpdateNameSelf, whose head changes the object and whose tail updates the
 * references. A rename can start others, so static flags and marks on objects and references are
 * shared by the nested calls, and the outermost call clears the marks. Loops that change
 * references walk over watchers, since a reference may disappear on the way. The last functions
 * tell the refers about other changes of the object.
 */
#include "core/Temporarily.h"
#include "core/memory/LettingGo.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "linker/rename/StateBookkeeping.h"

bool LinkObj::m_gUpdateNameInProgress = false;
bool LinkObj::m_gUpdateNamePreflightInProgress = false;

// Reports a nested rename whose action differs from the outermost one; the rename goes on
// regardless.
static void CheckAction(LinkObj::ReferAction topLevel, LinkObj::ReferAction action, const LinkIdentity& newIdentity)
{
    if (action == topLevel)
        return;
    // If one of the two actions is zero, the report has level kDTrace; two different nonzero
    // actions give kDPrintf.
    const _DebugOutputLevel severity = !action || !topLevel ? kDTrace : kDPrintf;
    DBG_REPORT(severity, "An expected invariant of UpdateName is that it should never be reentered with a different referAction than the top-level reason");
    DBG_REPORT(severity, "We entered UpdateName top-level with referAction " << int32_t(topLevel) << " and now are in it with referAction "
                                                                            << int32_t(action) << " for ident " << newIdentity);
}

static void ReportRename(MgErr err, const LinkIdentity& newIdentity)
{
    if (err == kMemErr)
        DBG_REPORT(kDWarnInternal, "Ran out of memory during UpdateNameSelf for new ident [" << newIdentity << "]");
    else if (err)
        DBG_REPORT(kDWarn, "Error " << err << " encountered in UpdateNameSelf for new ident [" << newIdentity << "]");
}

MgErr LinkObj::UpdateName(const LinkIdentity& newIdentity, ReferAction action)
{
    // Static, so that a nested call can compare its action with that of the outermost call, which
    // alone sets it.
    static constinit ReferAction gTopLevelReferAction = kRefsDoNotFollow;
    if (Identity().CompareFull(newIdentity) == 0)
        return kNoErr;
    // Must be read before inProgress sets the flag below, or every call would look nested.
    const bool nested = m_gUpdateNameInProgress;
    if (!nested)
        gTopLevelReferAction = action;
    CheckAction(gTopLevelReferAction, action, newIdentity);
    UpdateNamePreamble(nested);
    StateBookkeeping bookkeeping("UpdateName", GetRealLinkObj(), !nested);
    UpdateNamePreamblePart2(nested, newIdentity);

    AutoCloseOperation closeScope;
    const Temporarily inProgress(&m_gUpdateNameInProgress, true);
    ScopedLoadState load(Identity(), LoadStateFlags::kNoDialog | LoadStateFlags::kForceIdle | LoadStateFlags::kForceNoFP |
                                         LoadStateFlags::kNoWarnings | LoadStateFlags::kNoErrorDialog | LoadStateFlags::kLoadFrontPanel,
                         !nested, 1, gLoadState);
    // With a nonzero action, nested calls prepare their references too. With zero, followers are
    // marked once, by the outermost call.
    if (action)
        UpdateNamePreflight(load.Get());
    else if (!nested)
        MarkRenameFollowers();
    // CodeOf turns an exception into an error code, so the bookkeeping is finished and the marks
    // are cleared after a failure as well.
    const MgErr err = CodeOf([&] { return UpdateNameSelf(newIdentity, action); });
    ReportRename(err, newIdentity);
    bookkeeping.Finish();
    // A nested call must leave the marks alone: without kRefRenamed, the preflight loop of an
    // outer call would visit its references again.
    if (!nested)
        ClearMarksForUpdateNamePreflight();
    return err;
}

// -- Before the rename: references may have to load or change something first.

bool LinkObj::UpdateNamePreflight(LoadState* load)
{
    const Temporarily inProgress(&m_gUpdateNamePreflightInProgress, true);
    return UpdateNamePreflightOne(load);
}

bool LinkObj::UpdateNamePreflightOne(LoadState* load)
{
    const bool finished = FinishPartialLoad(load);
    // The loop stands on the left of ||, so it runs even if finishing the load has already changed
    // something.
    return UpdateNamePreflight_MainLoop(load) || finished;
}

static LinkRef* FirstNotVisited(LinkRefList& refList)
{
    for (AllRefsIterator refs(refList); refs.More(); refs.Next())
        if (!refs.Current()->HasFlags(kRefRenamed))
            return refs.Current();
    return nullptr;
}

bool LinkObj::UpdateNamePreflight_MainLoop(LoadState* load)
{
    bool changed = false;
    while (LinkRef* ref = FirstNotVisited(GetRefdBy())) {  // starts over each time, because a change may have moved all references
        // Marked before the call, so a reference that stays in the list isn't found again and the
        // loop comes to an end.
        ref->SetFlags(kRefRenamed);
        if (ref->UpdateNamePreflightRef(load))
            changed = true;
    }
    return changed;
}

void LinkObj::ClearMarksForUpdateNamePreflight()
{
    ClearFlagsOnAllLinkObjs(kObjRenamed | kObjRenameFollower);
    LinkRef::ClearFlagsOnAllRefs(kRefRenamed);
}

// -- The rename

MgErr LinkObj::UpdateNameSelf(const LinkIdentity& newIdentity, ReferAction action)
{
    // The tail runs even if the head failed, so the remaining references still learn the new name.
    // The head's error takes precedence.
    const MgErr headErr = UpdateNameSelfHead(newIdentity, action);
    const MgErr tailErr = UpdateNameSelfTail(newIdentity, action);
    return headErr ? headErr : tailErr;
}

MgErr LinkObj::UpdateNameSelfHead(const LinkIdentity& newIdentity, ReferAction action)
{
    // If nothing but the path differs, the new identity is stored and the object is neither moved
    // in the table nor merged with waiting references.
    if (Identity().CompareIgnoringPath(newIdentity) == 0) {
        m_identity = newIdentity;
        return kNoErr;
    }
    MgErr err = kNoErr;
    // Detaches the references that are not to follow, except those with both ends in the rename.
    // An error doesn't stop the loop; the first one is returned.
    if (action == kRefsDoNotFollow)
        for (const LinkRefWatcher& ref : WatchRefs(GetRefdBy()))
            if (ref.Get() && !ref.Get()->BothEndsInRenamePreflight())
                if (MgErr refErr = ref.Get()->ChangeRefee(nullptr); refErr && !err)
                    err = refErr;
    // The move comes first because MergeWaitingRefs searches the bucket of the object's current
    // identity, which has to be the new one by then.
    MoveInLinkTable(newIdentity);
    MergeWaitingRefs();
    (void)Resolve(nullptr);
    return err;
}

// Merges references of one refer: it may hold a reference to this object already, and another one that waits for the object's new name.
void LinkObj::MergeWaitingRefs()
{
    if (GetRefdBy().Count() == 0)
        return;
    CheckLinkErrs();
    // A bucket can hold references to other names, so LinkObjMatch has to confirm this object.
    // References that have a refee are not waiting and are skipped.
    for (const LinkRefWatcher& waiting : WatchRefs(gBuckets[Identity().GetBucket()].refs)) {
        if (!waiting.Get() || waiting.Get()->GetRefee() || !waiting.Get()->LinkObjMatch(this, nullptr))
            continue;
        for (AllRefsIterator refs(GetRefdBy()); refs.More(); refs.Next())
            if (refs.Current()->GetRefer() == waiting.Get()->GetRefer() && refs.Current()->GetType() == waiting.Get()->GetType()) {
                (void)refs.Current()->MergeRef(waiting.Get());  // if this fails, both references stay
                // The merge may alter the list, so its iterator isn't used afterwards.
                break;
            }
    }
}

MgErr LinkObj::UpdateNameSelfTail(const LinkIdentity& newIdentity, ReferAction action)
{
    std::vector<LinkRefWatcher> refs = WatchRefs(GetRefdBy());
    // Walks backwards over a list taken beforehand, which stays intact while the updates change
    // the real one.
    for (auto ref = refs.rbegin(); ref != refs.rend(); ++ref)
        if (ref->Get())
            ref->Get()->UpdateNameAndResolve(newIdentity, action);
    return kNoErr;
}

// -- Telling the refers

static MgErr TellAll(LinkRefList& refList, MgErr (LinkRef::*tell)())
{
    const LettingGo reserve;
    MgErr first = kNoErr;
    for (const LinkRefWatcher& ref : WatchRefs(refList))
        if (ref.Get())
            if (MgErr err = (ref.Get()->*tell)(); err && !first)
                first = err;
    // A failing reference doesn't keep the others from being told; the first error is the result.
    return first;
}

MgErr LinkObj::TellRefersIChanged() { return TellAll(GetRefdBy(), &LinkRef::RefeeChanged); }
MgErr LinkObj::TellRefersMyAccessScopeChanged() { return TellAll(GetRefdBy(), &LinkRef::RefeeAccessScopeChanged); }
