/*
 * Keeps the APIs of a class in step with its own and its inherited member units. A refresh first
 * drops the APIs that no longer fit and links the others to the parent's, then creates APIs for
 * the members of the class and its ancestors, and finally repeats this in the inheriting classes.
 * Removing a member's APIs goes down the hierarchy in a similar way. Objects may disappear during
 * this work, so most loops run over watchers and test each one before use.
 */
#include "classes/library/ClassAPIs.h"
#include "classes/api/MemberItems.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/library/UDClassLibrary.h"
#include "core/JQExcept.h"
#include <algorithm>

namespace {

// Marks the library during a refresh, whose own changes would otherwise start another one.
class RefreshGuard {
public:
    explicit RefreshGuard(UDClassLibrary* library) : m_library(library) { library->SetClassFlags(kClassRefreshesAPIs); }
    ~RefreshGuard()
    {
        // The library may be deleted during the refresh, and then there is no flag left to clear.
        if (m_library.Get())
            static_cast<UDClassLibrary*>(m_library.Get())->ClearClassFlags(kClassRefreshesAPIs);
    }
    // The destructor of a copy would clear the flag while the refresh is still running.
    RefreshGuard(const RefreshGuard&) = delete;
    RefreshGuard& operator=(const RefreshGuard&) = delete;

private:
    LinkObjWatcher m_library;
};

}  // namespace

// A copy of the set, because removing an API may change m_apis while a loop is running over it.
static std::vector<LinkObjWatcher> Watched(const std::set<UDClassAPILinkObj*>& apis) { return {apis.begin(), apis.end()}; }

static UDClassAPILinkObj* APIOf(const LinkObjWatcher& api) { return static_cast<UDClassAPILinkObj*>(api.Get()); }

// Returns false if the API no longer belongs to this class, or has to be linked anew.
bool ClassAPIs::KeepsAPI(UDClassAPILinkObj* api, OrNull<const UDClassLibrary*> parent) const
{
    const QualifiedName& name = api->Identity().GetName();
    const QualifiedName& own = m_library->Identity().GetName();
    // Judges only APIs named directly below this class: if the class name has two parts, the API's
    // must have three and start with the same two. Other APIs, and the one for private data, are
    // kept.
    if (name.GetNumParts() != own.GetNumParts() + 1 || !name.EqualsPrefix(own, own.GetNumParts()) || api->Usage() == kAPIPrivateData)
        return true;
    if (const LinkRef* const member = api->GetMemberRef()) {
        const LinkObj* const unit = member->GetRefee();
        // If the member's unit isn't there, the API fits only if it has no unit either. Otherwise
        // it is marked for a refresh, and the caller removes it.
        const bool isImplementation = api->GetKQ() == (unit ? GetKQFromLinkObj(unit) : nullptr);
        if (!isImplementation)
            api->SetNeedsRefresh();
        return isImplementation;
    }
    // With neither a member here nor a parent class, there is nothing that the API could stand
    // for.
    if (!parent)
        return false;
    const UDClassAPILinkObj* const above = api->GetParentAPI();
    // An inherited API stays only while it has the same unit as its parent API, and that API
    // belongs to the direct parent class.
    if (above && above->GetKQ() == api->GetKQ() && above->GetClassLibrary() == parent)
        return true;
    // The parent still offers this method, so a new API can take over. If the parent has none, the
    // API goes without the mark.
    if (parent->APIs().FindClassAPI(api->Usage(), api->MemberName(), nullptr))
        api->SetNeedsRefresh();
    return false;
}

MgErr ClassAPIs::RefreshOwnAPIs(OrNull<LoadState*> load)
{
    const UDClassLibrary* const parent = m_library->GetParentClassLibrary();
    for (const LinkObjWatcher& api : Watched(m_apis)) {
        // Removing an earlier API may have deleted this one as well.
        if (!api.Get())
            continue;
        if (KeepsAPI(APIOf(api), parent))
            (void)LinkAPIToParentAPI(APIOf(api), load);  // after an error the next refresh tries again
        else
            (void)api.Get()->RemoveNoRecurse();
    }
    const MgErr err = m_library->RebuildMemberIdentityLists();
    return err ? err : CreateAPIsForMembers(m_library, load);
}

MgErr ClassAPIs::RefreshClassAPIs(OrNull<LoadState*> load)
{
    // A library that is incomplete or already being refreshed is skipped without an error, which
    // also ends nested calls.
    if (m_library->HasFlags(kObjIncomplete) || m_library->HasClassFlags(kClassRefreshesAPIs))
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        // Lives inside the lambda, so the flag is cleared on an exception, too. It stays set while
        // the descendants are refreshed.
        const RefreshGuard guard(m_library);
        MgErr err = RefreshOwnAPIs(load);
        // The inheriting classes follow after this one, because KeepsAPI compares their APIs with
        // those of the parent. After the first error the remaining ones are skipped.
        for (const LinkRefWatcher& toThis : WatchRefs(m_library->GetRefdBy(), UDClassLibInheritsLinkRef::kType))
            if (!err && toThis.Get() && toThis.Get()->GetRefer())
                err = static_cast<UDClassLibrary*>(toThis.Get()->GetRefer())->APIs().RefreshClassAPIs(load);
        return err;
    });
}

// Creates APIs in the target class for the members of this library and of its ancestors.
MgErr ClassAPIs::CreateAPIsForMembers(UDClassLibrary* target, OrNull<LoadState*> load)
{
    for (const LinkRefWatcher& ref : WatchRefs(m_library->GetRefs(), UDClassLibToKQLinkRef::kType)) {
        const auto* const member = static_cast<const UDClassLibToKQLinkRef*>(ref.Get());
        const MgErr err = member ? CreateAPIsInClass(target, member, [](InvokeUsage) { return true; }, load) : kNoErr;
        if (err)
            return err;
    }
    UDClassLibrary* const parent = m_library->GetParentClassLibrary();
    // The target stays the same while the libraries change. For C derived from B and B from A, the
    // members of C come first, then those of B, then those of A, and all APIs are created in C.
    return parent ? parent->APIs().CreateAPIsForMembers(target, load) : kNoErr;
}

MgErr ClassAPIs::RemoveMemberAPIs(UDClassLibToKQLinkRef* member, bool mark)
{
    return CodeOf([&]() -> MgErr {
        for (const InvokeUsage usage : member->GetUsageForLinkRef()) {
            const LinkIdentity identity = MakeClassAPIIdentity(usage, member->SimpleName());
            const auto found = std::find_if(m_apis.begin(), m_apis.end(), [&](const UDClassAPILinkObj* api) { return api->Identity() == identity; });
            if (found == m_apis.end())
                continue;
            // Has to come before the removal, after which the API may no longer exist.
            if (mark)
                (*found)->SetNeedsRefresh();
            if (const MgErr err = (*found)->RemoveNoRecurse())
                return err;
        }
        const LibraryItem* const item = member->GetReferItem();
        // A member without an item counts as having no scope, so its APIs are removed in this
        // class only. Children are visited just for public and protected members.
        const LibraryItem::Scope scope = item ? item->GetScope() : LibraryItem::kNoScope;
        if (scope != LibraryItem::kPublic && scope != LibraryItem::kProtected)
            return kNoErr;
        for (UDClassLibrary* const child : m_library->ChildLibraries())
            if (const MgErr err = child->APIs().RemoveMemberAPIs(member, mark))
                return err;
        return kNoErr;
    });
}

void ClassAPIs::RemoveAll()
{
    for (const LinkObjWatcher& api : Watched(m_apis))
        if (api.Get())
            (void)api.Get()->RemoveNoRecurse();
    // Failures to remove single APIs are ignored above, so this drops whatever is still in the
    // set.
    m_apis.clear();
}

// If the API's parent has a unit in use, the API can't be bad while its class counts as good. So the class is marked as bad.
MgErr ClassAPIs::CheckBadAPIParents()
{
    if (m_library->IsBad())
        return kNoErr;
    const auto bad = std::find_if(m_apis.begin(), m_apis.end(), [](const UDClassAPILinkObj* api) { return api->IsBad(); });
    const UDClassAPILinkObj* const parent = bad == m_apis.end() ? nullptr : (*bad)->GetParentAPI();
    if (!parent || !parent->GetKQ() || !IsInUse(parent->GetKQ()->m_execution.GetKQExecState()))
        return kNoErr;
    // The flag is set before the test, so that the test can notice the changed state.
    m_library->SetClassFlags(kClassForcedBad);
    return m_library->TestIfSelfChangedGoodBadState();
}
