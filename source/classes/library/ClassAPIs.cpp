// A class has an API for each entry point of its own members and of those that it inherits. The refresh makes what is missing
// and removes what another implementation has taken the place of; children follow.
#include "classes/api/MemberItems.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/library/UDClassLibrary.h"
#include "core/JQExcept.h"

namespace {

// Its own changes would start the refresh again.
class RefreshGuard {
public:
    explicit RefreshGuard(UDClassLibrary* library) : m_library(library) { library->SetClassFlags(kClassRefreshesAPIs); }
    ~RefreshGuard()
    {
        if (m_library.Get())
            static_cast<UDClassLibrary*>(m_library.Get())->ClearClassFlags(kClassRefreshesAPIs);
    }
    RefreshGuard(const RefreshGuard&) = delete;
    RefreshGuard& operator=(const RefreshGuard&) = delete;

private:
    LinkObjWatcher m_library;
};

}  // namespace

static std::vector<LinkObjWatcher> Watched(const std::set<UDClassAPILinkObj*>& apis) { return {apis.begin(), apis.end()}; }

static UDClassAPILinkObj* APIOf(const LinkObjWatcher& api) { return static_cast<UDClassAPILinkObj*>(api.Get()); }

// False: the API has no place here any more, or not the one that it has.
bool UDClassLibrary::KeepsAPI(UDClassAPILinkObj* api, const UDClassLibrary* parent) const
{
    const QualifiedName& name = api->Identity().GetName();
    const QualifiedName& own = Identity().GetName();
    if (name.GetNumParts() != own.GetNumParts() + 1 || !name.EqualsPrefix(own, own.GetNumParts()) || api->Usage() == kAPIPrivateData)
        return true;
    if (const LinkRef* const member = api->GetMemberRef()) {
        const LinkObj* const unit = member->GetRefee();
        const bool isImplementation = api->GetKQ() == (unit ? GetKQFromLinkObj(unit) : nullptr);
        if (!isImplementation)
            api->SetNeedsRefresh();
        return isImplementation;
    }
    if (!parent)
        return false;
    const UDClassAPILinkObj* const above = api->GetParentAPI();
    if (above && above->GetKQ() == api->GetKQ() && above->GetClassLibrary() == parent)
        return true;
    if (parent->FindClassAPI(api->Usage(), api->MemberName(), nullptr))
        api->SetNeedsRefresh();
    return false;
}

MgErr UDClassLibrary::RefreshOwnAPIs(LoadState* load)
{
    const UDClassLibrary* const parent = GetParentClassLibrary();
    for (const LinkObjWatcher& api : Watched(m_apis)) {
        if (!api.Get())
            continue;
        if (KeepsAPI(APIOf(api), parent))
            (void)LinkAPIToParentAPI(APIOf(api), load);  // the next refresh tries again
        else
            (void)api.Get()->RemoveNoRecurse();
    }
    const MgErr err = RebuildMemberIdentityLists();
    return err ? err : CreateAPIsForMembers(this, load);
}

MgErr UDClassLibrary::RefreshClassAPIs(LoadState* load)
{
    if (HasFlags(kObjIncomplete) || HasClassFlags(kClassRefreshesAPIs))
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        const RefreshGuard guard(this);
        MgErr err = RefreshOwnAPIs(load);
        for (const LinkRefWatcher& toThis : WatchRefs(GetRefdBy(), UDClassLibInheritsLinkRef::kType))
            if (!err && toThis.Get() && toThis.Get()->GetRefer())
                err = static_cast<UDClassLibrary*>(toThis.Get()->GetRefer())->RefreshClassAPIs(load);
        return err;
    });
}

// Those of this library's members, and of its ancestors' members, for the class of another one.
MgErr UDClassLibrary::CreateAPIsForMembers(UDClassLibrary* target, LoadState* load)
{
    for (const LinkRefWatcher& ref : WatchRefs(GetRefs(), UDClassLibToKQLinkRef::kType)) {
        const auto* const member = static_cast<const UDClassLibToKQLinkRef*>(ref.Get());
        if (!member)
            continue;
        const std::string name = member->SimpleName();
        for (const InvokeUsage usage : member->GetUsageForLinkRef()) {
            MgErr err = kNoErr;
            UDClassAPILinkObj* const api = FindOrCreateAPILinkObj(&err, target->MakeClassAPIIdentity(usage, name), target, load);
            if (!err && api)
                err = LinkAPIToParentAPI(api, load);
            if (err)
                return err;
        }
    }
    UDClassLibrary* const parent = GetParentClassLibrary();
    return parent ? parent->CreateAPIsForMembers(target, load) : kNoErr;
}

// Those of one member go, also where children inherit it. A mark tells the units that use them.
MgErr UDClassLibrary::RemoveMemberAPIs(UDClassLibToKQLinkRef* member, bool mark)
{
    return CodeOf([&]() -> MgErr {
        for (const InvokeUsage usage : member->GetUsageForLinkRef()) {
            const LinkIdentity identity = MakeClassAPIIdentity(usage, member->SimpleName());
            const auto found = std::find_if(m_apis.begin(), m_apis.end(), [&](const UDClassAPILinkObj* api) { return api->Identity() == identity; });
            if (found == m_apis.end())
                continue;
            if (mark)
                (*found)->SetNeedsRefresh();
            if (const MgErr err = (*found)->RemoveNoRecurse())
                return err;
        }
        const LibraryItem* const item = member->GetReferItem();
        const LibraryItem::Scope scope = item ? item->GetScope() : LibraryItem::kNoScope;
        if (scope != LibraryItem::kPublic && scope != LibraryItem::kProtected)
            return kNoErr;
        for (UDClassLibrary* const child : ChildLibraries())
            if (const MgErr err = child->RemoveMemberAPIs(member, mark))
                return err;
        return kNoErr;
    });
}
