/*
 * Keeps the bit kKQBadSubKQLink in a unit's m_persistFlags1 in step with the patch status of its
 * references. The marking functions only ever set the bit, first for the unit's own object and
 * then for its data space. RecheckKQBaseRefs clears it, lets them search again and compares the
 * outcome with the flags from before.
 */
#include "units/graph/BadRefs.h"
#include "components/IKQLinkerCallbacks.h"
#include "units/graph/KQToKQBaseLinkRef.h"

void MarkBadKQRefs(Gexon* unit, OrNull<LinkObj*> object, KindCode refType)
{
    if (!object || unit->m_flags5 & kKQLoadingRefs || unit->m_persistFlags1 & kKQBadSubKQLink)
        return;
    for (LinkRefIterator refs(object->GetRefs(), refType); refs.More(); refs.Next())
        if (refs.Current()->PatchStatusBad()) {
            unit->m_persistFlags1 |= kKQBadSubKQLink;
            return;
        }
}

void MarkBadRefs(Gexon* unit)
{
    MarkBadKQRefs(unit, unit->m_linkObj, kLinkBaseType);
    LinkObj* const data = Component<IKQLinkerCallbacks>::Get().GetLinkObj(unit->m_execution.dataBlock);
    for (const KindCode code : {kExtFuncRef, kCodeNodeRef})  // the unit calls these without checking whether they exist
        MarkBadKQRefs(unit, data, code);
}

static bool IsOnIllegalCircle(LinkObj* object)
{
    for (LinkRefIterator refs(object->GetRefs(), KQToXLinkRef::kType); refs.More(); refs.Next())
        if (static_cast<KQToXLinkRef*>(refs.Current())->ClosesIllegalCircle())
            return true;
    return false;
}

void RecheckKQBaseRefs(Gexon* unit, bool quiet)
{
    auto* const object = static_cast<KQLinkObj*>(unit->m_linkObj);
    if (!object || unit->m_flags5 & kKQLoadingRefs || object->IsOutdated())
        return;
    const KQPersistFlags1 before = unit->m_persistFlags1;
    unit->m_persistFlags1 &= ~kKQBadSubKQLink;
    MarkBadRefs(unit);
    // A unit that was marked stays marked while it closes an illegal circle, even if no patch
    // status is bad now. A unit without the mark doesn't get it here.
    if (before & kKQBadSubKQLink && !(unit->m_persistFlags1 & kKQBadSubKQLink) && IsOnIllegalCircle(object))
        unit->m_persistFlags1 |= kKQBadSubKQLink;
    if (!quiet && unit->m_persistFlags1 != before)
        (void)object->TestIfSelfChangedGoodBadState(nullptr);
}
