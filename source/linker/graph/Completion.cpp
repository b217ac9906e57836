#include "components/IKQLinkerCallbacks.h"
#include "components/IUDClass.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"

MgErr LinkObj::CompleteCreation(LinkObj* object, OrNull<LoadState*> load)
{
    if (!object)
        return kMemErr;
    const MgErr err = object->CompleteCreationHead(load);
    return err ? err : object->CompleteCreationTail(load);
}

MgErr LinkObj::CompleteCreationHead(OrNull<LoadState*> load)
{
    if (!HasFlags(kObjIncomplete)) {
        DBG_REPORT(kDWarn, "calling complete multiple times for " << Identity());
        return kNoErr;
    }
    LeakProofAdd();
    ClearFlags(kObjIncomplete);
    for (const LinkRefWatcher& ref : WatchRefs(GetRefs()))
        if (ref.Get())
            ref.Get()->Resolve(load);
    return kNoErr;
}

MgErr LinkObj::CompleteCreationTail(OrNull<LoadState*> load)
{
    MgErr err = kNoErr;
    LinkObj* real = GetRealLinkObjForErrReport();
    if (real && !real->HasFlags(kObjRecalcPending) && !real->IsJQLibp() && !real->Identity().IsInPackedLibrary())
        err = real->TestIfSelfChangedGoodBadState();
    (void)Resolve(load);  // references that fail go on waiting
    return err;
}

// -- Binding the references that wait for an object

static bool IsCancelled(OrNull<const LoadState*> load) { return load && load->cancelled; }

// Gathers the waiting references before any is bound, because binding deletes duplicates and reorders the list.
static void GatherWaiting(LinkObj* object, OrNull<LoadState*> load, LinkRefList& list, std::vector<LinkRefWatcher>& waiting)
{
    for (AllRefsIterator refs(list); refs.More(); refs.Next()) {
        LinkRef* ref = refs.Current();
        if (ref->GetRefee() || !ref->LinkObjMatch(object, load))
            continue;
        if (ref->HasFlags(kRefIncomplete))
            DBG_REPORT(kDPrintf, "not resolving ref " << object->Identity());
        else
            waiting.emplace_back(ref);
    }
}

MgErr LinkObj::Resolve(OrNull<LoadState*> load)
{
    std::vector<LinkRefWatcher> waiting;
    try {
        GatherWaiting(this, load, gBuckets[Identity().GetBucket()].refs, waiting);
        std::vector<int16_t> oldBuckets;
        if (load)
            load->replaceList.AddOldBucketsOf(Identity(), oldBuckets);
        for (int16_t bucket : oldBuckets)
            GatherWaiting(this, load, gBuckets[bucket].refs, waiting);
    } catch (const std::bad_alloc&) {
        DBG_REPORT(kDWarn, "Out of memory in LinkObj::Resolve");
    }
    for (const LinkRefWatcher& ref : waiting) {
        if (IsCancelled(load))
            break;
        if (ref.Get() && ref.Get()->GetRefee() != this)
            (void)ref.Get()->ChangeRefee(this);  // on failure the reference goes on waiting
    }
    if (m_gUpdateNameInProgress && !m_gUpdateNamePreflightInProgress)
        SetFlags(kObjRenamed);
    return kNoErr;
}

int32_t LinkObj::AllLinkRefsUnflattened()
{
    DBG_REPORT(kDWarnInternal, "LinkObj::AllLinkRefsUnflattened() returning unsupportedLinkObjType.");
    return 0;
}

// -- Loading what an object refers to

static bool MayLoad(const LinkRef* ref, bool withUnit, QuadChar kindToSkip)
{
    return !ref->GetRefee() && !(kindToSkip && ref->InheritsFrom(kindToSkip)) && (!withUnit || ref->ShouldLoadWithKQ());
}

// Returns the link object of a unit: the refee itself, or the unit that implements the class method `refee`. Returns null if there is
// neither.
static LinkObj* UnitBehind(LinkObj* refee)
{
    constexpr char kNoImplementation = 7;  // first character in the names of methods without an implementation
    IKQLinkerCallbacks& units = Component<IKQLinkerCallbacks>::Get();
    if (refee->InheritsFrom(kAnyKQLinkObjType))
        return refee;
    if (!refee->InheritsFrom(kClassAPILinkObjType) || refee->Identity().FileName()[0] == kNoImplementation)
        return nullptr;
    LinkObj* api = Component<IUDClass>::Get().GetEldestAPI(refee);
    Gexon* unit = api ? units.GetKQForLinkObj(api) : nullptr;
    return unit ? units.GetLinkObj(unit) : nullptr;
}

// Gathers the class methods that a callee refers to, if the callee is being loaded with its code: they are loaded along with its caller.
static void GatherRefsOfCallee(LinkObj* callee, QuadChar kindToSkip, std::vector<LinkRefWatcher>& found)
{
    IKQLinkerCallbacks& units = Component<IKQLinkerCallbacks>::Get();
    const Gexon* unit = units.GetKQForLinkObj(callee);
    if (!unit || !units.IsLoadingWithCode(unit))
        return;
    for (LinkRefIterator refs(callee->GetRefs(), kAnyItemRef); refs.More(); refs.Next())
        if (refs.Current()->InheritsFrom(kMethodRef) && MayLoad(refs.Current(), true, kindToSkip))
            found.emplace_back(refs.Current());
}

static std::vector<LinkRefWatcher> RefsOfCallees(LinkObj* object, QuadChar kindToSkip)
{
    std::vector<LinkRefWatcher> found;
    for (AllRefsIterator refs(object->GetRefs()); refs.More(); refs.Next())
        if (LinkObj* callee = refs.Current()->GetRefee() ? UnitBehind(refs.Current()->GetRefee()) : nullptr)
            GatherRefsOfCallee(callee, kindToSkip, found);
    return found;
}

static void LoadUntilCancelled(const std::vector<LinkRefWatcher>& refs, LoadState* load)
{
    for (const LinkRefWatcher& ref : refs)
        if (!load->cancelled && ref.Get())
            (void)ref.Get()->LoadRefee(load);  // a missing refee makes the refer bad
}

// Loads the refees from the last reference to the first, but outside libraries before all others. References that are added meanwhile are
// loaded in the last pass.
MgErr LinkObj::LoadRefees(LoadState* load, bool withUnit, KindCode refKindToSkipOrNone)
{
    return CodeOf([&] {
        const std::vector<LinkRefWatcher> ofCallees = withUnit ? RefsOfCallees(this, refKindToSkipOrNone) : std::vector<LinkRefWatcher>();
        for (bool librariesOnly : {true, false, false}) {
            std::vector<LinkRefWatcher> refs;
            for (int32_t i = GetRefs().Count(); i-- > 0;) {
                LinkRef* ref = GetRefs().At(i);
                if (MayLoad(ref, withUnit, refKindToSkipOrNone) &&
                    (!librariesOnly || PathRef::GetTypeFromExtension(ref->Identity().FileName()) == kClassLinkObjType))
                    refs.emplace_back(ref);
            }
            LoadUntilCancelled(refs, load);
        }
        LoadUntilCancelled(ofCallees, load);
    });
}

bool LinkObj::TryFixRecursion()
{
    LinkObj* real = GetRealLinkObjForErrReport();
    if (!real)
        return false;
    const LinkObjErrorReport& report = real->ErrorReport();
    // A copy, because the notices change the set.
    const LinkObjSet bad = report.badSubObjs.Members().empty() ? report.snapshot : report.badSubObjs.Members();
    IKQLinkerCallbacks& units = Component<IKQLinkerCallbacks>::Get();
    bool told = false;
    for (LinkObj* object : bad)
        if (Gexon* unit = object->HasFlags(kObjBeingRemoved) ? nullptr : units.GetKQForLinkObj(object); unit && units.IsRefusedForRecursion(unit)) {
            units.NotifyKQOfChangedLink(unit, nullptr);
            told = true;
        }
    return told;
}
