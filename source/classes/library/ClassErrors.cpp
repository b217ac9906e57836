// Rules that tell whether a class is broken. They change nothing. The first rule that fails determines the error.
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/api/MemberItems.h"
#include "classes/api/PropertyDefItem.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/Gexon.h"

namespace {

using MemberRefs = std::vector<const UDClassLibToMemberKQLinkRef*>;

// Includes references whose member isn't loaded, so callers check GetMember or GetRefee before
// they use the member.
MemberRefs MembersOf(const UDClassLibrary& library)
{
    MemberRefs members;
    for (LinkRefIterator refs(const_cast<UDClassLibrary&>(library).GetRefs(), UDClassLibToMemberKQLinkRef::kType); refs.More(); refs.Next())
        members.push_back(static_cast<const UDClassLibToMemberKQLinkRef*>(refs.Current()));
    return members;
}

// Collects the members that the children of a class have to implement. A transfer class passes on those that it doesn't implement itself.
void GatherMustOverrideMembers(const UDClassLibrary& library, MemberRefs* members)
{
    for (const auto* member : MembersOf(library))
        if (member->GetMember() && member->GetMember()->MustOverride() && !member->GetMember()->IsStaticMethod())
            members->push_back(member);
    // A class that isn't a transfer class ends the search, as it has to meet its parent's demands
    // itself. If a transfer class lacks a member that its parent demands, its children have to
    // supply it; if it has the member, the parent's entry is dropped below.
    const UDClassLibrary* const parent = library.IsTransferClass() ? library.GetParentClassLibrary() : nullptr;
    if (!parent)
        return;
    MemberRefs inherited;
    GatherMustOverrideMembers(*parent, &inherited);
    for (const auto* member : inherited)
        if (!library.HasMemberKQNamed(member->Identity().FileName()))
            members->push_back(member);
}

// A transfer class passes unchecked, because its open members are demanded from its children
// instead. For other classes a member counts only if it is loaded.
bool ImplementsWhatItMust(const UDClassLibrary& library, const UDClassLibrary& parent)
{
    if (library.IsTransferClass())
        return true;
    MemberRefs open;
    GatherMustOverrideMembers(parent, &open);
    return std::all_of(open.begin(), open.end(), [&](const auto* member) { return library.HasMemberKQNamed(member->Identity().FileName()); });
}

bool MayInheritFrom(const UDClassLibrary& library, UDClassLibrary& parent)
{
    JQLibrary* const container = parent.GetContainingLibrary(LinkObj::kAccessLibrary);
    if (!container)
        return true;
    // Positions outside the range from kPublicItem to kCommunityItem aren't restricted here;
    // within it, the container decides whether this library has access.
    const JQLibrary::ItemPosition position = container->GetScopeOfAccessControlledItem(parent);
    return position < JQLibrary::kPublicItem || position > JQLibrary::kCommunityItem || IsAllowed(container->CheckPositionAccess(position, &library));
}

// Fails in just one case: both classes exist, this one is patched, the parent is reserved and this
// one isn't. Counts of 1 for the parent and 0 for the child give false; 1 and 1, or 0 and 0, give
// true.
bool IsReservedAsItsParent(const UDClassLibrary& library, const UDClassLibrary& parent)
{
    const bool isPatched = !library.HasClassFlags(kClassNotPatched);
    return !parent.GetClass() || !library.GetClass() || !isPatched || parent.GetClass()->ReservationCount() <= 0 || library.GetClass()->ReservationCount() > 0;
}

bool HasGoodParent(const UDClassLibrary& library)
{
    const UDClassLibInheritsLinkRef* const toParent = library.GetInheritsRef();
    UDClassLibrary* const parent = library.GetParentClassLibrary();
    // No reference means no parent, which is fine. A reference without a parent library is an
    // error only once loading was tried, so a class isn't broken just because its parent is still
    // to be loaded.
    if (!toParent || !parent)
        return !toParent || !toParent->HasFlags(kRefLoadTried);
    return ImplementsWhatItMust(library, *parent) && MayInheritFrom(library, *parent) && IsReservedAsItsParent(library, *parent);
}

bool HasGoodRefs(const UDClassLibrary& library)
{
    for (LinkRefIterator refs(const_cast<UDClassLibrary&>(library).GetRefs(), LibraryLinkRef::kType); refs.More(); refs.Next())
        if (refs.Current()->PatchStatusBad())
            return false;
    return true;
}

// Returns false if the data of the class contains a class whose file is missing.
bool HasWholeData(const UDClassLibrary& library)
{
    const LinkRef* const toControl = library.GetPrivDataCtlRef();
    if (toControl && toControl->GetRefee())
        for (LinkRefIterator refs(toControl->GetRefee()->GetRefs(), KQToUDClassAPILinkRef::kType); refs.More(); refs.Next())
            if (refs.Current()->HasFlags(kRefLoadTried) && !refs.Current()->GetRefee())
                return false;
    return true;
}

// -- Properties

TDRFunction PaneOf(MemberKQItem* member)
{
    // The pane of the loaded unit goes first. Without a unit, the pane kept in the item's facts is
    // used, so properties can be checked without loading their members.
    Gexon* const unit = member->GetLoadedKQ();
    return TDRFunction(unit ? unit->GetCPTM() : member->Facts().connectorPane);
}

// A property needs one or two members, at most one that reads and one that writes. Two that read
// give readers = 2 and fail, although two children are allowed.
bool HoldsGoodAccessors(const PropertyDefItem& folder)
{
    const auto& children = folder.Children();
    if (children.empty() || children.size() > 2)
        return false;
    int32_t readers = 0, writers = 0;
    for (const auto& child : children) {
        if (!child->InheritsFrom(MemberKQItem::kType))
            return false;
        auto* const member = static_cast<MemberKQItem*>(child.get());
        if (IsReadKQ(member))
            readers++;
        else if (IsWriteKQ(member))
            writers++;
    }
    return readers <= 1 && writers <= 1;
}

bool HasNamesWithoutColon(const LibraryFolder& folder)
{
    for (const LibraryFolder* each = &folder; each->Parent(); each = each->Parent())
        if (each->GetSimpleName().find(':') != std::string::npos)
            return false;
    return true;
}

// Leaving out an accessor is fine, but adding one that the ancestor's property lacks isn't: a
// child can't make a property writable that its ancestor only reads. If both exist, the last parts
// of their names must match, and the inherited one must be neither private nor community.
bool MayOverride(OrNull<const MemberKQItem*> accessor, OrNull<const MemberKQItem*> inherited)
{
    if (!accessor)
        return true;
    if (!inherited || accessor->GetIdentity().CompareLastPartIgnoringPath(inherited->GetIdentity()) != 0)
        return false;
    const LibraryItem::Scope scope = inherited->GetScope();
    return scope != LibraryItem::kPrivate && scope != LibraryItem::kCommunity;
}

bool FitsInheritedProperties(const UDClassLibrary& library, const PropertyDefItem& folder)
{
    // Goes up the whole chain instead of stopping at the nearest ancestor with this property,
    // since the folder has to fit each of them.
    for (const UDClassLibrary* parent = library.GetParentClassLibrary(); parent; parent = parent->GetParentClassLibrary()) {
        const PropertyDefItem* const inherited = parent->FindPropertyDefByName(folder.LongName());
        if (inherited && !(MayOverride(folder.GetReadAccessor(), inherited->GetReadAccessor()) &&
                           MayOverride(folder.GetWriteAccessor(), inherited->GetWriteAccessor())))
            return false;
    }
    return true;
}

bool ReadsWhatItWrites(const PropertyDefItem& folder)
{
    constexpr uint32_t kRead = 2, kWritten = 10, kSameData = 0x8000202;
    if (!folder.GetReadAccessor() || !folder.GetWriteAccessor())
        return true;
    // Element 2 of the reader's pane must have the same type as element 10 of the writer's pane;
    // CmpTD gives 0 if they match.
    return PaneOf(folder.GetReadAccessor()).GetEltTD(kRead).CmpTD(PaneOf(folder.GetWriteAccessor()).GetEltTD(kWritten), kSameData) == 0;
}

bool HasGoodProperties(UDClassLibrary& library)
{
    std::set<std::string> names;
    // insert reports false for a name that is already in the set, so the second of two properties
    // with the same long name fails.
    for (const PropertyDefItem* const folder : library.PropertyDefs())
        if (!names.insert(folder->LongName()).second || !HoldsGoodAccessors(*folder) || !HasNamesWithoutColon(*folder) ||
            !FitsInheritedProperties(library, *folder) || !ReadsWhatItWrites(*folder))
            return false;
    return true;
}

// -- Members that override others

const PropertyDefItem* PropertyOf(const LibraryItem& item)
{
    // The item must have a parent. HasGoodMembers and FitsInheritedMembers check this before they
    // get here.
    return item.Parent()->InheritsFrom(PropertyDefItem::kType) ? static_cast<const PropertyDefItem*>(item.Parent()) : nullptr;
}

// Either both members are outside properties, or both belong to properties of the same long name
// and work in the same direction. So a plain method can't override an accessor, and one that reads
// can't override one that writes.
bool HasSameRole(MemberKQItem* member, MemberKQItem* inherited)
{
    const PropertyDefItem *const own = PropertyOf(*member), *const other = PropertyOf(*inherited);
    if (!own || !other)
        return !own && !other;
    return own->LongName() == other->LongName() && ((IsReadKQ(member) && IsReadKQ(inherited)) || (IsWriteKQ(member) && IsWriteKQ(inherited)));
}

MemberKQItem* FindMember(const UDClassLibrary& library, const std::string& name)
{
    // Ignores case, unlike HasMemberKQNamed, and passes over members that aren't loaded.
    for (const auto* ref : MembersOf(library))
        if (ref->GetMember() && PathRef::StringsEqual(ref->SimpleName(), name, kIgnoreCase))
            return ref->GetMember();
    return nullptr;
}

bool FitsInheritedMembers(const UDClassLibrary& library, MemberKQItem* member)
{
    for (const UDClassLibrary* parent = library.GetParentClassLibrary(); parent; parent = parent->GetParentClassLibrary()) {
        MemberKQItem* const inherited = FindMember(*parent, member->GetIdentity().SimpleName());
        if (inherited && inherited->Parent() && !HasSameRole(member, inherited))
            return false;
    }
    return true;
}

bool HasGoodMembers(const UDClassLibrary& library)
{
    const MemberRefs members = MembersOf(library);
    return std::all_of(members.begin(), members.end(), [&](const auto* ref) {
        return !ref->GetMember() || !ref->GetMember()->Parent() || FitsInheritedMembers(library, ref->GetMember());
    });
}

}  // namespace

// The rules for libraries in general come first, then those for classes; the result is 1 for
// broken and 0 for good. The object set and the secondary flag go only to the base method, so a
// class rule that fails adds nothing to them.
int32_t UDClassLibrary::SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const
{
    if (JQLibrary::SetSelfErrorsCORE(ownErrorObjs, secondary) || HasClassFlags(kClassForcedBad))
        return 1;
    UDClassLibrary& self = const_cast<UDClassLibrary&>(*this);
    return !(HasGoodParent(*this) && HasGoodRefs(*this) && HasWholeData(*this) && HasGoodProperties(self) && HasGoodMembers(*this));
}

// A library can have bad sub-objects that belong to others. This returns true only if the library
// fails itself or a bad sub-object is a unit of this very library.
bool UDClassLibrary::IsAtFault() const
{
    const auto isOwn = [this](const LinkObj* object) {
        const Gexon* const unit = object->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(object) : nullptr;
        return unit && unit->m_library == this;
    };
    return IsSelfBad() || std::ranges::any_of(ErrorReport().badSubObjs.Members(), isOwn);
}

bool UDClassLibrary::HasMemberKQNamed(const std::string& fileName) const
{
    const MemberRefs members = MembersOf(*this);
    return std::any_of(members.begin(), members.end(),
                       [&](const auto* member) { return member->GetRefee() && member->GetRefee()->Identity().FileName() == fileName; });
}

PropertyDefItem* UDClassLibrary::FindPropertyDefByName(const std::string& longName) const
{
    const auto found = std::find_if(m_propertyDefs.begin(), m_propertyDefs.end(), [&](const PropertyDefItem* folder) { return folder->LongName() == longName; });
    return found == m_propertyDefs.end() ? nullptr : *found;
}
