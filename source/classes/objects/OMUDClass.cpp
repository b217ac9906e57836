/*
 * Keeps a class's place among its relatives, its former names and the lists of its member units.
 * Questions about ancestry climb the parent pointers, while the lists of children are changed and
 * copied under the classes mutex. Each member list runs parallel to the identities in the library,
 * so an index means the same member in both, and a null entry is a member without a unit. The
 * class can outlive its library and then has neither control nor members.
 */
#include "classes/objects/OMUDClass.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClassMgr.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/ThEvent.h"
#include "text/strings/PString.h"
#include "units/Gexon.h"
#include <cstddef>

// -- Relatives

MgErr OMUDClass::SetParentClass(OMUDClass* parent)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    return CodeOf([&]() -> MgErr {
        const AutoRelease<OMParent> link(new OMParent(parent, kOMDerives));
        // Space is reserved before the link is appended, so the later push_back can't fail for
        // lack of memory. Otherwise this class could have a parent that doesn't list it as a
        // child.
        parent->m_children.reserve(parent->m_children.size() + 1);
        if (const MgErr err = ParentList()->Append(link))
            return err;
        parent->m_children.push_back(this);
        m_parent = parent;
        // Marks the parent and the classes above it, except the one at the top, which has no
        // parent. With B below A below the top class, a new child of B marks B and A.
        for (OMUDClass* above = parent; above->m_parent; above = above->m_parent)
            above->m_tablesBuilt = false;  // the new child has no table yet
        return kNoErr;
    });
}

std::vector<OMUDClass*> OMUDClass::Children() const
{
    const ThMutexHolder lock(GetOMClassesMutex());
    // Returns a copy made under the lock, so the caller can go through it while other threads add
    // children.
    return m_children;
}

// Returns the highest ancestor below the ultimate base class. For C below B below A below the
// ultimate base this is A, and A returns itself.
OMUDClass* OMUDClass::GetTopmostClass()
{
    OMUDClass* const ultimate = UltimateBaseClass();
    OMUDClass* top = this;
    for (OMUDClass* parent = GetParentClass(); parent && parent != ultimate; parent = parent->GetParentClass())
        top = parent;
    return top;
}

// A class isn't its own ancestor, so callers that want to include it compare the pointers as well.
bool OMUDClass::IsAncestorOf(OrNull<const OMUDClass*> cls) const
{
    for (const OMUDClass* parent = cls ? cls->GetParentClass() : nullptr; parent; parent = parent->GetParentClass())
        if (parent == this)
            return true;
    return false;
}

OMUDClass* OMUDClass::CommonAncestor(OrNull<OMUDClass*> a, OrNull<OMUDClass*> b)
{
    if (!a || !b || a->IsPlaceholder() || b->IsPlaceholder())
        return nullptr;
    // Climbs from b to the first class that is a or stands above it. For siblings B and C below A,
    // it rejects C and returns A. If b descends from a, the result is a.
    for (OMUDClass* cls = b; cls; cls = cls->GetParentClass())
        if (cls == a || cls->IsAncestorOf(a))
            return cls;
    DBG_REPORT(kDWarn, "this should never be reached since UltBaseClass is parent of everyone.");
    return nullptr;
}

// Returns the direct child of the ancestor that cls is or descends from. For C below B below A,
// the child of A on the path to C is B. If the climb never meets the ancestor, it ends in null.
OMUDClass* OMUDClass::ChildOnPathTo(const OMUDClass* ancestor, OrNull<OMUDClass*> cls)
{
    while (cls && cls->GetParentClass() != ancestor)
        cls = cls->GetParentClass();
    return cls;
}

// Pointers are compared first, which settles the normal case. After that a class in the line
// counts as the target only if both the identity and the data type of all levels agree, since an
// equal name alone doesn't mean an equal layout.
MgErr OMUDClass::CheckIsSameOrDescendant(OrNull<const OMUDClass*> target) const
{
    if (!target)
        return kWrongClassErr;
    if (target == this || target->IsAncestorOf(this))
        return kNoErr;
    // While a class is unloaded or loaded, data may know it by another object than its descendants do. Its file may have changed meanwhile.
    for (const OMUDClass* cls = this; cls; cls = cls->GetParentClass())
        if (cls->GetIdentity() == target->GetIdentity() && !cls->GetAllLvlTDR().CmpTD(target->GetAllLvlTDR(), 0))
            return kNoErr;
    return kWrongClassErr;
}

void OMUDClass::Outlive(const UDClassLibrary* library)
{
    // The class may already belong to another library, which must not be cut off.
    if (m_library != library)
        return;
    SetLibrary(nullptr);
    // The pointer is cleared before the wait, so those who come later find null and the loop waits
    // only for users already counted. In the reverse order, someone could still pick up the
    // control after the count had reached 0.
    __atomic_store_n(&m_control, nullptr, __ATOMIC_SEQ_CST);
    while (m_controlUsers)  // each user copies only one value, so the wait is short
        ThSleep(1);
    for (std::vector<Gexon*>& list : m_members)
        list.clear();
}

MgErr OMUDClass::Rename(const LinkIdentity& identity)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    return CodeOf([&] {
        // The old identity is saved before it is overwritten, and WasCalled searches these saved
        // ones.
        m_formerIdentities.push_back(m_identity);
        m_identity = identity;
        SetFoundById(false);  // another class may get the former name
    });
}

bool OMUDClass::WasCalled(const QualifiedName& name) const
{
    return std::any_of(m_formerIdentities.begin(), m_formerIdentities.end(), [&](const LinkIdentity& former) { return former.GetName().Equals(name); });
}

// -- Questions about the class

MgErr OMUDClass::CheckResolved() const
{
    // The order decides the answer: a library that is both unavailable and bad gives
    // kNotResolvedErr. A class that has outlived its library also ends here.
    if (m_isPlaceholder || !m_library || m_library->HasClassFlags(kClassNotAvailable))
        return kNotResolvedErr;
    return m_library->IsBad() ? kBadClassErr : kNoErr;
}

bool OMUDClass::IsClassNameVisibleInProbe() const { return !m_library || m_library->IsClassNameVisibleInProbe(); }

// Compares the names without regard to case, since the id may come from data of another version.
bool OMUDClass::Equals(const TDROMId& id) const
{
    const TDRUDClassInstDAZu own(GetId()), other(id);
    return own && other && PStrCaseCmp(own.GetClassName(), other.GetClassName()) == 0;
}

int32_t OMUDClass::OffsetOfOneLvlDataOfst()
{
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // with single inheritance the offset is the same in every class
    return offsetof(OMUDClass, mOneLvlDataOfst);
#pragma GCC diagnostic pop
}

// -- Members

static Gexon* UnitOf(const LinkIdentity& identity) { return FindKQByIdentity(identity); }

MgErr OMUDClass::FillMemberKQLists()
{
    if (m_library)
        for (int32_t list = 0; list < kMemberLists; list++) {
            m_members[list].clear();
            // A member whose unit isn't found is added as null and not left out, or all later
            // entries would move away from their identities.
            for (const LinkIdentity& identity : m_library->MemberIdentities(MemberList(list)))
                m_members[list].push_back(UnitOf(identity));
        }
    return ConfirmLists(kAllMembers);
}

MgErr OMUDClass::ConfirmLists(MemberList listOrAll) const
{
    if (!m_library || GetSetting("DbgSkipAssertIdentsAndKQsMatch"))
        return kNoErr;
    // Runs over all lists or just one: for list 1 it starts at 1 and ends before 2.
    for (int32_t list = listOrAll == kAllMembers ? 0 : listOrAll; list < (listOrAll == kAllMembers ? kMemberLists : listOrAll + 1); list++) {
        const std::vector<LinkIdentity>& identities = m_library->MemberIdentities(MemberList(list));
        const std::vector<Gexon*>& units = m_members[list];
        if (units.size() != identities.size()) {
            DBG_REPORT(kDWarn, "Different number of elements in OMUDClass::ConfirmLists");
            return kFailureErr;
        }
        // Null entries are accepted, since a unit may be missing. Only a different unit under the
        // same index is an error.
        for (size_t i = 0; i < units.size(); i++)
            if (units[i] && units[i] != UnitOf(identities[i])) {
                DBG_REPORT(kDWarn, "ConfirmLists doesn't match ident in position " << int32_t(i) << "... \n\t kqInList_ is " << units[i]->m_identity
                                                                                 << "\n\t kqByIdent is " << identities[i]);
                return kFailureErr;
            }
    }
    return kNoErr;
}

MgErr OMUDClass::SetMemberKQ(OrNull<Gexon*> unit, int32_t index, MemberList list)
{
    // The cast covers negative indexes too: -1 becomes 4294967295, which is beyond the end of any
    // list.
    if (uint32_t(index) >= m_members[list].size())
        return kArgErr;
    m_members[list][index] = unit;
    return kNoErr;
}

void OMUDClass::ClearMemberKQ(Gexon* unit)
{
    // Entries are set to null and not erased, so the other members keep their indexes.
    for (std::vector<Gexon*>& list : m_members)
        std::replace(list.begin(), list.end(), unit, static_cast<Gexon*>(nullptr));
}

static Gexon* FindIn(const std::vector<Gexon*>& units, const std::string& name)
{
    for (Gexon* const unit : units)
        if (unit && PathRef::StringsEqual(unit->m_identity.SimpleName(), name, kIgnoreCase))
            return unit;
    return nullptr;
}

Gexon* OMUDClass::FindMemberKQ(int32_t usage, const std::string& fileNameOrNone) const
{
    enum { kAnyMember = 0, kControl = 1, kDynamic = 2, kDispatched = 3, kStatic = 4, kInheritedStatic = 5, kLastUsage = 9 };
    // An empty name matches the control only if the control was asked for, so a search for any
    // member doesn't return it by accident.
    const bool isControl = m_control && (PathRef::StringsEqual(m_control->m_identity.SimpleName(), fileNameOrNone, kIgnoreCase) || (usage == kControl && fileNameOrNone.empty()));
    switch (usage) {
    case kControl: return isControl ? m_control : nullptr;
    case kDispatched: return m_library ? FindDynamicDispatchMember(m_library, fileNameOrNone) : nullptr;
    case kStatic: return FindIn(m_members[kStaticMembers], fileNameOrNone);
    case kInheritedStatic: {
        // The parent is asked first, so the highest ancestor with a static member of that name
        // wins. If A and its descendant C both have one, a search from C returns that of A.
        Gexon* const inherited = GetParentClass() ? GetParentClass()->FindMemberKQ(usage, fileNameOrNone) : nullptr;
        return inherited ? inherited : FindIn(m_members[kStaticMembers], fileNameOrNone);
    }
    case kAnyMember:
        // The control takes precedence over a member of the same name in the lists.
        if (isControl)
            return m_control;
        for (const std::vector<Gexon*>& list : m_members)
            if (Gexon* const unit = FindIn(list, fileNameOrNone))
                return unit;
        return nullptr;
    default:
        // Usages 6 to 9 are known but have no unit here, so they give null without a report.
        // Values outside the enum, such as 10, are reported and then treated like kDynamic.
        if (usage > kInheritedStatic && usage <= kLastUsage)
            return nullptr;
        if (usage != kDynamic)
            DBG_REPORT(kDWarn, "Unknown value. Enum extended without fixing switch.");
        return FindIn(m_members[kDynamicMembers], fileNameOrNone);
    }
}
