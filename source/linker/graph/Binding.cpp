/*
 * Connects references to the objects they name and keeps the good and bad states at both ends in
 * step. Completing a reference first runs Resolve, which searches memory, and then LoadRefee,
 * which loads only if there is still no refee. A change of refee goes through ChangeRefee; its
 * helper Rebind retracts the bad state passed along the reference, has PatchCore change the links,
 * and passes the state on anew. RemoveCore unbinds the same way before it deletes the reference.
 * Loading and binding can delete references and objects, so watchers guard those needed
 * afterwards.
 */
#include "components/IGexon.h"
#include "components/IKQLinkerCallbacks.h"
#include "context/JQContext.h"
#include "core/memory/LettingGo.h"
#include "core/memory/MemoryWatch.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "linker/state/RecalcLinkObjDeferMgr.h"

bool gDoNotDetectDuplicateRefs = false;

// LoadRefee loads references of these kinds even under kOnlyEmbeddedRefees, and lifts that
// restriction for what they load in turn.
constexpr QuadChar kInterfaceRefs[] = {MakeQuadChar("HQXI"), MakeQuadChar("KQHQ")};

// -- Creation

MgErr LinkRef::CompleteCreation(LinkRef* ref, OrNull<LoadState*> load, bool loadRefee)
{
    if (!ref)
        return kMemErr;
    const MgErr err = ref->CompleteCreationHead(load, loadRefee);
    return err ? err : ref->CompleteCreationTail(load, loadRefee);
}

// Until the flag is cleared, LinkObj::Resolve passes over this reference when it binds waiting
// ones. A second call is only reported.
MgErr LinkRef::CompleteCreationHead(OrNull<LoadState*>, Bool32)
{
    if (!HasFlags(kRefIncomplete))
        DBG_REPORT(kDWarn, "calling complete multiple times for " << Identity());
    ClearFlags(kRefIncomplete);
    return kNoErr;
}

MgErr LinkRef::CompleteCreationTail(OrNull<LoadState*> load, Bool32 loadRefee)
{
    if (LinkObj::m_gUpdateNameInProgress && !LinkObj::m_gUpdateNamePreflightInProgress)
        SetFlags(kRefRenamed);
    ScopedLoadState scope(Identity(), LoadStateFlags::kNone, !load, 0, gLoadState);
    if (!load)
        load = scope.Get();
    Resolve(load);
    // A failed load is reported but doesn't fail the completion; the reference stays without a
    // refee. No member may be used after LoadRefee.
    if (loadRefee) {
        const LinkIdentity wanted = Identity();  // copied, because this reference may be deleted meanwhile
        if (MgErr err = LoadRefee(load))
            DBG_REPORT(kDPrintf, "Loading " << wanted << " returned error " << err);
    }
    return kNoErr;
}

// -- Finding the refee in memory

void LinkRef::Resolve(OrNull<LoadState*> load)
{
    // Nothing is lost by leaving here: LinkObj::CompleteCreationHead resolves the refer's
    // references once it has cleared the flag.
    if (GetRefer()->HasFlags(kObjIncomplete))
        return;
    // The bucket follows from the mapped identity: if the load replaces A by B, the search is for
    // B, in B's bucket.
    LinkIdentity wanted = Identity();
    if (load)
        load->replaceList.Map(wanted);
    LinkObj* chosen = nullptr;
    int32_t match = kNoMatch;
    // A full match ends the search, while a weak one is kept only until a later match. With weak,
    // weak, full, the third object is chosen; with two weak ones alone, the second. Incomplete
    // objects are passed over, since they bind their waiting references themselves on completion.
    for (LinkObjIterator objects(gBuckets[wanted.GetBucket()].objects, kLinkBaseType); objects.More() && match != kFullMatch; objects.Next()) {
        LinkObj* object = objects.Current();
        const int32_t itsMatch = LinkObjMatch(object, load);
        if (itsMatch && object->HasFlags(kObjIncomplete))
            DBG_REPORT(kDPrintf, "not resolving to " << object->GetType() << ":" << object->Identity());
        else if (itsMatch)
            chosen = object, match = itsMatch;
    }
    if (chosen)
        (void)ChangeRefee(chosen);  // on failure the reference goes on waiting
}

// Tells whether the load replaces the identity that the reference names by that of the object.
static bool IsReplacement(const LinkRef* ref, const LinkObj* object, OrNull<const LoadState*> load)
{
    LinkIdentity mapped = ref->Identity();
    if (!load || !load->replaceList.Map(mapped) || !(object->Identity() == mapped))
        return false;
    DBG_REPORT(kDPrintf, "LinkRef::LinkObjMatch: mapped " << ref->Identity() << " -> " << mapped);
    return true;
}

int32_t LinkRef::LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const
{
    if (object->Identity() == Identity())
        return kFullMatch;
    if (!load && IsReplacement(this, object, gLoadState)) {
        DBG_REPORT(kDPrintf, "LinkRef::LinkObjMatch: Load state not set when it should have been");
        return kFullMatch;
    }
    if (IsReplacement(this, object, load))
        return kFullMatch;
    // A reference named just "a" matches an object whose name ends in "a", but weakly, so that
    // Resolve goes on looking for a full match.
    if (Identity().GetName().GetNumParts() == 1 && object->Identity().CompareLastPart(Identity()) == 0)
        return kWeakMatch;
    return Component<IGexon>::Get().InstanceMatchByName(Identity(), object->Identity(), GetRefer()->Identity()) ? kFullMatch : kNoMatch;
}

// -- Loading it

static bool IsInterfaceRef(const LinkRef& ref) { return ref.InheritsFrom(kInterfaceRefs[0]) || ref.InheritsFrom(kInterfaceRefs[1]); }

static bool IsEmbedded(const LinkRef& ref)
{
    return ref.InheritsFrom(kPrivateDataRef) || Component<IGexon>::Get().IsEmbeddedInstanceIdentity(ref.Identity());
}

// Returns kNoErr also when no load is attempted, when the refee isn't found and when the load is
// cancelled. So the caller has to look at GetRefee to learn whether the reference is bound;
// m_loadErr keeps the actual result.
MgErr LinkRef::LoadRefee(LoadState* load)
{
    if (GetRefer()->HasFlags(kObjIncomplete))
        DBG_REPORT(kDWarn, "Creation is in progress on refer " << GetRefer()->Identity()
                                                               << ". Do not attempt to load refs until creation is complete.");
    // These cases leave kRefLoadTried as it is, so a later load with other flags can still try.
    // The two refusals after the flag is set count as attempts.
    if (load->flags.Has(LoadStateFlags::kDoNotLoadRefees) ||
        (load->flags.Has(LoadStateFlags::kOnlyEmbeddedRefees) && !IsEmbedded(*this) && !IsInterfaceRef(*this)) || GetRefee() ||
        HasFlags(kRefLoadTried))
        return kNoErr;
    SetFlags(kRefLoadTried);
    if (load->flags.Has(LoadStateFlags::kRemoteDbgKQ) && !IsEmbedded(*this))
        return kNoErr;
    if (const JQContext* context = Identity().GetContext(); context && context->Flags() & kContextLoadsNoRefees)
        return kNoErr;
    LoadStateFlagsScope scope(load);
    ClearTopLevelLoadStateFlags(load);
    if (IsInterfaceRef(*this))
        load->flags.Clear(LoadStateFlags::kOnlyEmbeddedRefees);
    const MemoryWatch memory;
    // The load may delete this reference, so members are touched afterwards only if the watcher
    // still has it.
    const LinkRefWatcher self(this);
    const MgErr err = CodeOf([&] { return LoadRefeeInternal(load); });
    if (self.Get())
        m_loadErr = err;
    if (memory.WasShort() && self.Get() && !GetRefee())
        ClearFlags(kRefLoadTried);  // the next attempt may have more memory
    return err == kNotFoundErr || err == kCancelledErr ? kNoErr : err;
}

// kNoErr doesn't prove that the reference was bound: an object that nothing refers to is purged
// here without an error being set.
MgErr LinkRef::LoadKQRefee(KindCode refeeType, LoadState* load)
{
    MgErr err = kNoErr;
    LinkObj* const loaded = Component<IKQLinkerCallbacks>::Get().KQLinkObj_Load(&err, Identity(), refeeType, load, this);
    if (loaded && !AllRefsIterator(loaded->GetRefdBy()).More())
        // The object is of another kind than the reference needs, so no caller would release it.
        loaded->Purge(0, 0);
    return err;
}

// -- Binding it

static LinkObj* RealOf(OrNull<LinkObj*> object) { return object ? object->GetRealLinkObjForErrReport() : nullptr; }
static bool IsPacked(LinkObj* object) { return object->IsJQLibp() || object->Identity().IsInPackedLibrary(); }

static MgErr TestUnlessPacked(OrNull<LinkObj*> object)
{
    return object && !object->HasFlags(kObjBeingRemoved) && !IsPacked(object) ? object->TestIfSelfChangedGoodBadState() : kNoErr;
}

// Tells whether this is the last reference that a bad refer waits for. If so, binding it may make the refer good.
static bool IsLastToBind(const LinkRef* ref, OrNull<LinkObj*> refer)
{
    if (!refer || ref->GetRefee() || ref->ConsentsToPurgeRefee() || !refer->HasOwnErrors() ||
        refer->HasFlags(kObjBeingRemoved | kObjRecalcPending))
        return false;
    // Example: of three references, one is bound, one consents to the purge of its refee, and the
    // third is `ref`: the result is true. One more unbound reference without that consent makes it
    // false.
    for (AllRefsIterator refs(refer->GetRefs()); refs.More(); refs.Next())
        if (refs.Current() != ref && !refs.Current()->GetRefee() && !refs.Current()->ConsentsToPurgeRefee())
            return false;
    return true;
}

// Tests the new refee again, without this refer, if the refee is bad only because of it.
MgErr LinkRef::RetestRefeeBadState(OrNull<LinkObj*> newRefee)
{
    LinkObj* real = RealOf(newRefee);
    return real && real->IsSelfBad() && !real->IsSelfBad(GetRefer()) ? real->TestIfSelfChangedGoodBadState(GetRefer()) : kNoErr;
}

static MgErr TellBadAcross(const LinkRef* ref, OrNull<LinkObj*> refer, OrNull<LinkObj*> refee)
{
    if (!refer || !refee)
        return kNoErr;
    if (ref->DoesBadRefeeCauseBadRefer())
        if (MgErr err = LinkObj::ConstructAndTellReferBad(refer, refee, true, nullptr, nullptr))
            return err;
    // The arguments change places: here the refee is told of the refer's bad state.
    return ref->DoesBadReferCauseBadRefee() ? LinkObj::ConstructAndTellReferBad(refee, refer, true, nullptr, nullptr) : kNoErr;
}

MgErr LinkRef::Rebind(OrNull<LinkObj*> newRefee, OrNull<LinkObj*> realRefer)
{
    // Watched, because the old refee may be deleted while the reference is patched.
    const LinkObjWatcher oldReal(RealOf(GetRefee()));
    // Must come before the patch, while the reference still leads to the old refee.
    MgErr err = RetractBadStateAcrossLinkRef(this);
    if (!err) {
        SetFlags(kRefPatching);
        err = CodeOf([&] { return PatchCore(newRefee); });
        ClearFlags(kRefPatching);
        if (err == kCancelledErr)
            err = kNoErr;
    }
    // The bad state was retracted above, so it is passed on again, to whichever refee the
    // reference has now.
    if (err) {
        (void)TellBadAcross(this, realRefer, RealOf(GetRefee()));  // only the first error is returned
        return err;
    }
    err = TellBadAcross(this, realRefer, RealOf(newRefee));
    // Without this refer the old refee may have become good.
    return err ? err : TestUnlessPacked(oldReal.Get());
}

// A null newRefee unbinds the reference. The states are tested even if binding fails, and an error
// of the binding takes precedence over one of the tests.
MgErr LinkRef::ChangeRefee(OrNull<LinkObj*> newRefee)
{
    const LettingGo reserve;
    LinkObj* realRefer = RealOf(GetRefer());
    if (newRefee && !GetRefee() && gLoadState)
        (void)CodeOf([&] { gLoadState->NoteOtherFile(FileOf(Identity()), FileOf(newRefee->Identity())); });
    if (newRefee)
        SetFlags(kRefLoadTried);
    // Must be determined before Rebind, since a reference that has a refee never counts as the
    // last to bind.
    const bool lastToBind = newRefee && IsLastToBind(this, realRefer);
    RecalcLinkObjDeferMgr manager;
    MgErr err = lastToBind ? realRefer->StartLinkObjErrRecalculation(&manager, nullptr) : kNoErr;
    if (!err)
        err = RetestRefeeBadState(newRefee);
    if (!err)
        err = Rebind(newRefee, realRefer);
    MgErr referErr = kNoErr;
    // Runs after an error too, so that the recalculation started above is always finished.
    if (lastToBind) {
        referErr = realRefer->RecalculateSetOfBadSubObjs();
        const MgErr finishErr = realRefer->FinishLinkObjErrRecalculation(&manager, true);
        referErr = referErr ? referErr : finishErr;
    } else {
        referErr = TestUnlessPacked(realRefer);
    }
    return err ? err : referErr;
}

static LinkRef* FindDuplicate(const LinkRef* ref)
{
    // Types are compared exactly, so a reference of a derived kind is no duplicate.
    for (LinkRefIterator refs(ref->GetRefer()->GetRefs(), ref->GetType()); refs.More(); refs.Next())
        if (refs.Current() != ref && refs.Current()->GetType() == ref->GetType() && refs.Current()->Identity() == ref->Identity())
            return refs.Current();
    return nullptr;
}

MgErr LinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    LinkObj* oldRefee = GetRefee();
    if (!newRefee) {
        if (oldRefee)
            oldRefee->UnlinkRefdBy(this);
        // Lets LoadRefee try again now that the refee is gone.
        ClearFlags(kRefLoadTried);
        return kNoErr;
    }
    // Compared before ChangeIdentity, which makes the names equal.
    const bool nameDiffers = !newRefee->Identity().GetName().Equals(Identity().GetName());
    // The new refee is linked before the old one is let go. If the identity can't be changed,
    // undoing this one step leaves the old binding in place.
    newRefee->LinkRefdBy(this);
    if (MgErr err = CodeOf([&] { ChangeIdentity(newRefee->Identity()); })) {
        newRefee->UnlinkRefdBy(this);
        return err;
    }
    if (oldRefee)
        oldRefee->UnlinkRefdBy(this);
    // Taking over the refee's name can create a duplicate: a refer has references "a" and "x:a",
    // and the first binds weakly to the object "x:a". Both now have the same identity, so the
    // second is removed and this one stays.
    if (nameDiffers && !gDoNotDetectDuplicateRefs && !InheritsFrom(kLibraryToFileRef))
        if (LinkRef* duplicate = FindDuplicate(this))
            return MergeRef(duplicate);
    return kNoErr;
}

MgErr LinkRef::MergeRef(LinkRef* otherGivenAway) { return otherGivenAway->RemoveNoRecurse(); }

// -- Following a new name

void LinkRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction)
{
    ChangeIdentity(newIdentity);
    // An attempt under the old name says nothing about the new one, so an unbound reference may be
    // loaded again.
    if (!GetRefee())
        ClearFlags(kRefLoadTried);
}

void LinkRef::UpdateNameAndResolve(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    UpdateNameCore(newIdentity, action);
    if (GetRefee())
        return;
    // Searches memory only; nothing is loaded here.
    LoadState load(newIdentity, LoadStateFlags::kNone);
    Resolve(&load);
}

// -- Removal

MgErr LinkRef::RemoveCore(bool recurse)
{
    const LettingGo reserve;
    SetFlags(kRefBeingRemoved);
    const LinkObjWatcher refee(GetRefee());
    if (refee.Get()) {
        if (recurse)
            refee.Get()->AdjustPurgeability(false);
        if (ChangeRefee(nullptr) && GetRefee())
            GetRefee()->UnlinkRefdBy(this);  // the refee may not keep a deleted reference
    }
    // The table and the refer must both drop the reference before it is deleted, or they would
    // keep a dangling pointer.
    RemoveFromLinkTable();
    GetRefer()->UnlinkMyRef(this);
    delete this;
    // Only locals may be used from here on. The purge comes last, when this reference no longer
    // counts among those to the refee.
    if (recurse && refee.Get()) {
        refee.Get()->AdjustPurgeability(true);
        refee.Get()->Purge(0, 0);
    }
    return kNoErr;
}
