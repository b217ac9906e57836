#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "headless/interfaces/IKQLinkerCallbacks.h"

MgErr LinkObj::CompleteCreation(LinkObj* object, LoadState* load)
{
    if (!object)
        return kMemErr;
    const MgErr err = object->CompleteCreationHead(load);
    return err ? err : object->CompleteCreationTail(load);
}

MgErr LinkObj::CompleteCreationHead(LoadState* load)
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

MgErr LinkObj::CompleteCreationTail(LoadState* load)
{
    MgErr err = kNoErr;
    LinkObj* real = GetRealLinkObjForErrReport();
    if (real && !real->HasFlags(kObjRecalcPending) && !real->IsJQLibp() && !real->Identity().IsInPackedLibrary())
        err = real->TestIfSelfChangedGoodBadState();
    (void)Resolve(load);  // references that fail go on waiting
    return err;
}

// -- Binding the references that wait for an object

static bool IsCancelled(const LoadState* load) { return load && load->cancelled; }

// Gathers them before any is bound: binding deletes duplicates, and reorders the list.
static void GatherWaiting(LinkObj* object, LoadState* load, LinkRefList& list, std::vector<LinkRefWatcher>& waiting)
{
    for (AllRefsIterator refs(list); refs.More(); refs.Next()) {
        LinkRef* ref = refs.Current();
        if (ref->GetRefee() || !ref->LinkObjMatch(object, load))
            continue;
        if (ref->HasFlags(kRefIncomplete))
            DBG_REPORT(kDPrintf, "not resolving ref " << ref->Identity());
        else
            waiting.emplace_back(ref);
    }
}

MgErr LinkObj::Resolve(LoadState* load)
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
        if (ref.Get())
            (void)ref.Get()->ChangeRefee(this);  // what fails goes on waiting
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
