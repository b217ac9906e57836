// Decides which units may use an item of a library. A nested library is itself an item of the outer one, so a caller from outside needs
// access through all of them.
#include "components/IUDClass.h"
#include "core/DebugStream.h"
#include "libraries/JQLibrary.h"
#include "libraries/LibraryRefs.h"
#include "linker/graph/LinkTable.h"
#include "units/Gexon.h"

// Tells whether the caller is a running probe, which may use everything.
static bool IsExempt(OrNull<const LinkObj*> caller)
{
    Gexon* const unit = caller && caller->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(caller) : nullptr;
    return unit && unit->m_flags6 & kKQSmartProbe && unit->m_execution.GetKQExecState() != 0;
}

bool JQLibrary::IsInside(const LinkObj& caller) const
{
    const QualifiedName& name = caller.Identity().GetName();
    const QualifiedName& own = Identity().GetName();
    return name.GetNumParts() > own.GetNumParts() && name.EqualsPrefix(own, own.GetNumParts());
}

AccessResult JQLibrary::CheckAccessScope(LibraryItem::Scope scope, OrNull<const LinkObj*> caller) const
{
    if (IsExempt(caller))
        return kMayUse;
    switch (scope) {
    case LibraryItem::kPublic: return CheckContainingLibraryAccess(caller);
    case LibraryItem::kPrivate: return caller && IsInside(*caller) ? kMayUse : kDeniedPrivate;
    case LibraryItem::kCommunity: return CheckCommunityAccess(caller);
    default:
        DBG_REPORT(kDWarn, "Unexpected scope when checking access to " << Identity() << int32_t(scope));
        return kUnknownScope;
    }
}

bool JQLibrary::NeedsFriendedToReachCommunityScope(const LinkObj& caller) const
{
    return !IsAllowed(CheckAccessScope(LibraryItem::kPrivate, &caller));
}

AccessResult JQLibrary::CheckPositionAccess(ItemPosition position, OrNull<const LinkObj*> caller) const
{
    switch (position) {
    case kPublicItem: return CheckAccessScope(LibraryItem::kPublic, caller);
    case kProtectedItem: return CheckAccessScope(LibraryItem::kProtected, caller);
    case kPrivateItem: return CheckAccessScope(LibraryItem::kPrivate, caller);
    case kCommunityItem: return CheckAccessScope(LibraryItem::kCommunity, caller);
    case kItemNotFound: return kUnknownItem;
    case kItemScopeUnknown: return kAccessError;
    default: return kNotControlled;
    }
}

// Returns the access that the libraries around an object give the caller.
static AccessResult CheckPlaceOf(LinkObj* object, OrNull<const LinkObj*> caller)
{
    JQLibrary* library = nullptr;
    switch (object->CheckContainingLibrary(LinkObj::kAccessLibrary, &library, nullptr)) {
    case LinkObj::kInNoLibrary: return kMayUse;
    case LinkObj::kInLibrary: return library->CheckPositionAccess(library->GetScopeOfAccessControlledItem(*object), caller);
    case LinkObj::kInUnloadedLibrary:
    case LinkObj::kLibraryNotKnownYet: return kNotControlled;
    default: DBG_REPORT(kDWarnInternal, "Unexpected CheckContainingLibraryResult"); return kAccessError;
    }
}

AccessResult JQLibrary::CheckContainingLibraryAccess(OrNull<const LinkObj*> caller) const
{
    if (caller && IsInside(*caller))
        return kMayUse;
    return CheckPlaceOf(const_cast<JQLibrary*>(this), caller);
}

AccessResult JQLibrary::CheckForAccessControllingLibraryRestrictions(OrNull<const LinkObj*> caller, OrNull<LinkObj*> callee)
{
    return callee ? CheckPlaceOf(callee, caller) : kMayUse;
}

// -- Friends

bool JQLibrary::IsFriend(const LinkIdentity& identity) const
{
    LinkRefList& refs = const_cast<JQLibrary*>(this)->GetRefs();
    const auto isListed = [&refs](const LinkIdentity& name) {
        const LinkRef* const ref = FindLinkRefInList(refs, name, LibToFriendRef::kType, false);
        return ref && !ref->HasFlags(kRefPatching);
    };
    if (isListed(identity))
        return true;
    // The members of a friend are friends, too. A library is a friend only if it is listed itself.
    if (identity.GetName().GetNumParts() < 2 || IsLibraryFileType(PathRef::GetTypeFromExtension(identity.FileName())))
        return false;
    QualifiedName owner = identity.GetName();
    owner.RemovePart(owner.GetNumParts() - 1);
    return isListed(LinkIdentity::LinkIdentityRenamed(identity, owner));
}

bool JQLibrary::FriendshipGuidMatches(const _GUID& guid) const
{
    if (!(m_facts.friendGUID == gNullJQGuid))
        return m_facts.friendGUID == guid;
    if (m_facts.friendGUIDSignature == SHA256Digest::kNullDigest) {
        DBG_REPORT(kDWarnInternal, Identity() << " was asked if a friendship GUID matches, but thinks that its friend-GUID "
                                                 "AND friend-GUID-signature are null.  That's supposed to never happen.");
        return false;
    }
    return SHA256Digest(&guid, sizeof(guid)) == m_facts.friendGUIDSignature;
}

AccessResult JQLibrary::CheckCommunityAccess(OrNull<const LinkObj*> caller) const
{
    if (!caller)
        return kDeniedNoFriend;
    if (!NeedsFriendedToReachCommunityScope(*caller))
        return kMayUse;
    if (!IsFriend(caller->Identity()))
        return kDeniedNoFriend;
    _GUID guid{};
    if (caller->InheritsFrom(kAnyKQLinkObjType))
        guid = static_cast<const KQLinkObj*>(caller)->FindFriendshipGuid(Identity().GetName());
    else if (caller->InheritsFrom(kClassLinkObjType))
        guid = Component<IUDClass>::Get().FindFriendshipGuid(caller, Identity().GetName());
    else {
        DBG_REPORT(kDWarnInternal, caller->Identity() << " just asked for access to community scope, but we don't recognize it's linkObj type ("
                                                      << caller->GetType() << ").");
        return kDeniedNoFriend;
    }
    return FriendshipGuidMatches(guid) ? CheckContainingLibraryAccess(caller) : kDeniedWrongFriendGUID;
}

// -- Where things stand

JQLibrary::ItemPosition JQLibrary::GetScopeOfAccessControlledItem(const LinkObj& object)
{
    if (object.InheritsFrom(kLibraryDataLinkObjType))
        return kPublicItem;
    const bool isUnit = object.InheritsFrom(kAnyKQLinkObjType);
    if (!isUnit && !object.InheritsFrom(kType)) {
        DBG_REPORT(kDWarnInternal, "JQLibrary::GetScopeOfAccessControlledItem() attempted to determine scope of an item it does not know how to handle");
        return kItemNotFound;
    }
    const LibraryItem* const item = isUnit ? FindKQItem(object.Identity()) : FindSubLibItem(object.Identity());
    if (!item)
        return kItemNotFound;
    switch (item->GetScope()) {
    case LibraryItem::kPublic: return kPublicItem;
    case LibraryItem::kProtected: return kProtectedItem;
    case LibraryItem::kPrivate: return kPrivateItem;
    case LibraryItem::kCommunity: return kCommunityItem;
    default:
        DBG_REPORT(kDWarnInternal, "Why was GetScopeOfAccessControlledItem() unable to discover scope of " << object.Identity() << " within "
                                                                                                          << Identity() << "?");
        return kItemScopeUnknown;
    }
}

LinkObj::ContainingLibraryResult JQLibrary::CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                                   OrNull<const LinkIdentity**> identity)
{
    const bool isKnownType = type == kNearestLibrary || type == kAccessLibrary;
    const LinkRef* const container = isKnownType ? ContainerRef() : nullptr;
    if (library)
        *library = container ? static_cast<JQLibrary*>(container->GetRefee()) : nullptr;
    if (identity)
        *identity = container ? &container->Identity() : nullptr;
    if (!isKnownType)
        return kNoLibraryAnswer;
    if (container)
        return container->GetRefee() ? kInLibrary : kInUnloadedLibrary;
    return HasFlags(kObjIncomplete) && Identity().GetName().GetNumParts() > 1 ? kLibraryNotKnownYet : kInNoLibrary;
}
