#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/api/MemberLinkRefs.h"
#include "classes/library/UDClassLibrary.h"
#include "core/JQExcept.h"
#include "libraries/LibraryDocItems.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include <algorithm>

// -- Parent and child APIs

UDClassAPILinkObj* UDClassAPILinkObj::GetParentAPI() const
{
    return m_fromParents.Count() ? static_cast<UDClassAPILinkObj*>((*m_fromParents.begin())->GetRefer()) : nullptr;
}

void UDClassAPILinkObj::LinkRefdBy(LinkRef* ref)
{
    const bool isFromParent = ref->InheritsFrom(APIToChildAPILinkRef::kType);
    if (isFromParent)
        OrThrow(m_fromParents.Insert(ref, kListEnd));
    try {
        AliasLinkObj::LinkRefdBy(ref);
    } catch (...) {
        if (isFromParent)
            m_fromParents.Delete(m_fromParents.Count() - 1);
        throw;
    }
}

void UDClassAPILinkObj::UnlinkRefdBy(LinkRef* ref)
{
    AliasLinkObj::UnlinkRefdBy(ref);
    m_fromParents.Remove(ref);
}

UDClassAPILinkObj* GetEldestAPI(OrNull<UDClassAPILinkObj*> api)
{
    while (UDClassAPILinkObj* const parent = api ? api->GetParentAPI() : nullptr)
        api = parent;
    return api;
}

std::vector<UDClassAPILinkObj*> UDClassAPILinkObj::ChildAPIs()
{
    std::vector<UDClassAPILinkObj*> children;
    for (LinkRefIterator refs(GetRefs(), APIToChildAPILinkRef::kType); refs.More(); refs.Next())
        if (LinkObj* const child = refs.Current()->GetRefee())
            children.push_back(static_cast<UDClassAPILinkObj*>(child));
    return children;
}

static bool IsAtOrAbove(const UDClassAPILinkObj* above, OrNull<const UDClassAPILinkObj*> api)
{
    while (api && api != above)
        api = api->GetParentAPI();
    return api;
}

bool UDClassAPILinkObj::IsOverriddenBy(OrNull<const LinkObj*> unit)
{
    LinkObj* const real = unit ? const_cast<LinkObj*>(unit)->GetRealLinkObj() : nullptr;
    const LinkRef* const ref = real ? LinkRefIterator(real->GetRefdBy(), UDClassLibToMemberKQLinkRef::kType).Current() : nullptr;
    if (!ref)
        return false;
    const auto* const member = static_cast<const UDClassLibToMemberKQLinkRef*>(ref);
    for (const InvokeUsage usage : member->GetUsageForLinkRef())
        if (IsDispatchedUsage(usage) && IsAtOrAbove(this, member->GetClassLibrary()->APIs().FindClassAPI(usage, real->Identity().SimpleName(), nullptr)))
            return true;
    return false;
}

// -- The APIs of a member

MgErr CreateAPIsInClass(UDClassLibrary* library, const UDClassLibToKQLinkRef* member, OrNull<bool (*)(InvokeUsage)> isLinked, OrNull<LoadState*> load)
{
    const std::string name = member->SimpleName();
    for (const InvokeUsage usage : member->GetUsageForLinkRef()) {
        MgErr err = kNoErr;
        UDClassAPILinkObj* const api = FindOrCreateAPILinkObj(&err, library->APIs().MakeClassAPIIdentity(usage, name), library, load);
        if (!err && api && isLinked && isLinked(usage))
            err = LinkAPIToParentAPI(api, load);
        if (err)
            return err;
    }
    return kNoErr;
}

static bool ReachesChildren(const UDClassLibToKQLinkRef* member)
{
    const LibraryDocItem* const item = member->GetReferItem();
    return item && !member->InheritsFrom(UDClassLibToPrivDataCtlLinkRef::kType) &&
           (item->GetScope() == LibraryItem::kPublic || item->GetScope() == LibraryItem::kProtected);
}

MgErr CreateMemberAPIs(UDClassLibrary* library, UDClassLibToKQLinkRef* member, bool linkToParents)
{
    if (library->HasFlags(kObjIncomplete))
        return kNoErr;
    return CodeOf([&] {
        ScopedLoadState load(member->GetRefer()->Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
        MgErr err = CreateAPIsInClass(library, member, linkToParents ? IsDispatchedUsage : nullptr, load.Get());
        if (!err && ReachesChildren(member))
            for (UDClassLibrary* const child : library->ChildLibraries())
                err = err ? err : CreateMemberAPIs(child, member, linkToParents);
        return err;
    });
}

// -- Finding callers whose calls may be dispatched here: those of the parent APIs, except members that override an API in between

template <class Visit> static void ForEachCallerAcross(LinkRef* link, Visit visit)
{
    auto* const below = static_cast<UDClassAPILinkObj*>(link->GetRefee());
    for (AllRefsIterator refs(link->GetRefer()->GetRefdBy()); refs.More(); refs.Next())
        if (refs.Current()->InheritsFrom(APIToChildAPILinkRef::kType))
            ForEachCallerAcross(refs.Current(), visit);
        else if (!below->IsOverriddenBy(refs.Current()->GetRefer()))
            visit(refs.Current());
}

template <class Visit> static void ForEachCallerAbove(UDClassAPILinkObj* api, Visit visit)
{
    for (LinkRefIterator links(api->GetRefdBy(), APIToChildAPILinkRef::kType); links.More(); links.Next())
        ForEachCallerAcross(links.Current(), visit);
}

template <class Element> static void AppendOnce(std::vector<Element*>& list, Element* element)
{
    if (std::find(list.begin(), list.end(), element) == list.end())
        list.push_back(element);
}

static KQToUDClassAPILinkRef* AsUnitRef(LinkRef* ref)
{
    return ref->InheritsFrom(KQToUDClassAPILinkRef::kType) ? static_cast<KQToUDClassAPILinkRef*>(ref) : nullptr;
}

std::vector<LinkObj*> CollectDynamicCallers(UDClassAPILinkObj* api)
{
    std::vector<LinkObj*> callers;
    ForEachCallerAbove(api, [&](LinkRef* ref) {
        const KQToUDClassAPILinkRef* const unitRef = AsUnitRef(ref);
        if (!unitRef || !unitRef->OnlyCallsParent())
            AppendOnce(callers, ref->GetRefer());
    });
    return callers;
}

std::vector<LinkRef*> CollectDynamicCallerRefs(UDClassAPILinkObj* api)
{
    std::vector<LinkRef*> refs;
    ForEachCallerAbove(api, [&](LinkRef* ref) { AppendOnce(refs, ref); });
    return refs;
}

// -- Marks that are passed on to dynamic callers as well

uint32_t UDClassAPILinkObj::MarkApp_(LinkObjFlags mark, LinkObjFlags visited)
{
    const uint32_t count = AliasLinkObj::MarkApp_(mark, visited);
    LinkObj* const unit = m_unit ? m_unit->m_linkObj : nullptr;
    return unit && !unit->HasFlags(visited) ? count + unit->MarkApp(mark, visited) : count;
}

uint32_t UDClassAPILinkObj::MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited)
{
    uint32_t count = AliasLinkObj::MarkAppRefers_(mark, visited);
    for (LinkObj* const caller : CollectDynamicCallers(this))
        if (!caller->HasFlags(visited))
            count += MarkAppRefers(caller, mark, visited);
    return count;
}

bool UDClassAPILinkObj::HasConsentToPurge()
{
    if (!AliasLinkObj::HasConsentToPurge())
        return false;
    if (m_library->IsAtFault())
        return true;  // a class that can't be used has no objects, whose methods callers could reach
    const std::vector<LinkObj*> callers = CollectDynamicCallers(this);
    return std::all_of(callers.begin(), callers.end(), [](const LinkObj* caller) { return caller->HasFlags(kObjNeedsRemove); });
}

MgErr UDClassAPILinkObj::TellRefersIChanged()
{
    if (const MgErr err = AliasLinkObj::TellRefersIChanged())
        return err;
    return CodeOf([&] {
        for (LinkRef* const ref : CollectDynamicCallerRefs(this))
            if (KQToUDClassAPILinkRef* const unitRef = AsUnitRef(ref))
                unitRef->CheckAPICallRecursion();
    });
}

// -- Renaming a member. Children that inherit it get the new name. For children that override the old name, their member becomes a method
// of its own.

static void MakeWay(UDClassAPILinkObj* api, const LinkIdentity& newIdentity, bool takeUnit)
{
    auto* const other = static_cast<UDClassAPILinkObj*>(FindAPILinkObj(newIdentity));
    if (!other || other == api)
        return;
    if (takeUnit)
        api->SetKQ(other->GetKQ());
    (void)other->RemoveNoRecurse();
}

MgErr UDClassAPILinkObj::RenameChild(UDClassAPILinkObj* child, ReferAction action)
{
    const LinkIdentity renamed = ClassAPIIdentity(child->GetClassLibrary()->Identity(), Usage(), MemberName());
    MakeWay(child, renamed, true);
    return child->UpdateName(renamed, action);
}

void UDClassAPILinkObj::RenameChildren(ReferAction action)
{
    const AutoCloseOperation closing;
    UDClassLibToMemberKQLinkRef* const member = GetMemberRef();
    const LinkRefWatcher memberWatcher(member);
    for (const LinkRefWatcher& link : WatchRefs(GetRefs(), APIToChildAPILinkRef::kType)) {
        auto* const child = link.Get() ? static_cast<UDClassAPILinkObj*>(link.Get()->GetRefee()) : nullptr;
        if (child && child->MemberName() == MemberName())
            continue;
        if (child && !child->GetMemberRef()) {
            (void)RenameChild(child, action);  // errors are reported by UpdateName
            continue;
        }
        if (link.Get())
            (void)link.Get()->RemoveRecurse();
        if (child && memberWatcher.Get())
            (void)CreateMemberAPIs(m_library, member, true);
    }
}

MgErr UDClassAPILinkObj::UpdateNameSelf(const LinkIdentity& newIdentity, ReferAction action)
{
    const std::string oldPart = Identity().FileName();
    MakeWay(this, newIdentity, false);
    const MgErr err = AliasLinkObj::UpdateNameSelf(newIdentity, action);
    if (!err && action && Identity().FileName() != oldPart)
        RenameChildren(action);
    return err;
}
