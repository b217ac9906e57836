// Rules for access to the members of a class. Protected members are open to the class's own members and those of its descendants.
#include "classes/api/MemberLinkRefs.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/library/UDClassLibrary.h"
#include "core/DebugStream.h"
#include "linker/graph/LoadState.h"
#include "units/Gexon.h"

AccessResult UDClassLibrary::CheckAccessScope(LibraryItem::Scope scope, OrNull<const LinkObj*> caller) const
{
    if (scope == LibraryItem::kPublic || scope == LibraryItem::kPrivate || scope == LibraryItem::kCommunity)
        return JQLibrary::CheckAccessScope(scope, caller);
    if (scope == LibraryItem::kProtected)
        return CheckProtectedAccess(caller);
    DBG_REPORT(kDWarn, "Unexpected scope " << int32_t(scope));
    return kUnknownScope;
}

// Returns true while this library is still looking for its parent, if its file names the given library as the parent. The name of the file
// is enough.
bool UDClassLibrary::IsGestatingChildOf(const UDClassLibrary& library)
{
    if (!m_gestationParent)
        return false;
    // The parent may have been replaced by another library during this load, so its identity goes
    // through the replace list before it is compared.
    if (gLoadState)
        (void)gLoadState->replaceList.Map(m_gestationParent);
    // The second test lets a one-part name match a nested library: a parent saved as `Base` fits
    // `Outer:Base`, but one saved as `Other:Base` doesn't.
    return m_gestationParent.CompareIgnoringPath(library.Identity()) == 0 ||
           (m_gestationParent.CompareLastPart(library.Identity()) == 0 && m_gestationParent.GetName().GetNumParts() == 1);
}

AccessResult UDClassLibrary::CheckProtectedAccess(OrNull<const LinkObj*> caller) const
{
    if (!caller)
        return kDeniedPrivate;
    // The class's own members pass the private test. A refusal is renamed, so that the result
    // speaks of a protected member.
    AccessResult result = JQLibrary::CheckAccessScope(LibraryItem::kPrivate, caller);
    if (result == kDeniedPrivate)
        result = kDeniedProtected;
    std::vector<UDClassLibrary*> children = const_cast<UDClassLibrary*>(this)->ChildLibraries();
    // A library that is still completing may have no inherits link yet, and ChildLibraries would
    // miss it.
    for (UDClassLibrary* const library : GestationSet())
        if (library != this && library->IsGestatingChildOf(*this))
            children.push_back(library);
    // A child repeats this check with its own children, so the search reaches all descendants.
    // With A, its child B and B's child C, a caller in C is refused by A and B themselves, but
    // accepted by C. After kMayUse no further child is asked.
    for (const UDClassLibrary* const child : children)
        if (result != kMayUse)
            result = child->CheckAccessScope(LibraryItem::kProtected, caller);
    return result;
}

JQLibrary::ItemPosition UDClassLibrary::GetScopeOfAccessControlledItem(const LinkObj& item)
{
    constexpr JQLibrary::ItemPosition kAPIWithoutScope = JQLibrary::ItemPosition(4);
    if (!item.InheritsFrom(UDClassAPILinkObj::kType))
        return JQLibrary::GetScopeOfAccessControlledItem(item);
    const auto& api = static_cast<const UDClassAPILinkObj&>(item);
    if (api.Usage() == kAPIPrivateData)
        return kPublicItem;
    // An API has no scope of its own: it takes that of its unit, as the unit's library gives it.
    LinkObj* const unit = api.GetKQ() ? api.GetKQ()->m_linkObj : nullptr;
    JQLibrary* const library = unit ? unit->GetContainingLibrary(kAccessLibrary) : nullptr;
    return library ? library->GetScopeOfAccessControlledItem(*unit) : kAPIWithoutScope;
}

JQGuidType UDClassLibrary::GetFriendshipGUID(const QualifiedName& library) const
{
    // The GUIDs of friends are looked up in the private data control, so it must be loaded.
    const LinkRef* const toControl = GetPrivDataCtlRef();
    if (toControl && toControl->GetRefee())
        return static_cast<const KQLinkObj*>(toControl->GetRefee())->FindFriendshipGuid(library);
    DBG_REPORT(kDWarnInternal, "Unable to retrieve private data control!");
    return gNullJQGuid;
}
