/*
 * Checks whether a class member still fits what a class library saved about the member it
 * overrides. CheckDynamicDispatchInterface walks up the ancestors, picks the farthest one that has
 * a member of the same name and passes its reference to CompareInterface. The result is a set of
 * difference bits, 0 for no difference, or -1 if no comparison was possible.
 */
#include "core/Flags.h"
#include "core/JQExcept.h"
#include "linker/graph/LinkRef.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/Gexon.h"
#include "units/KQImports.h"
#include "units/interfaces/MemberInterface.h"

// Values are single bits, so that several differences fit in one result: another priority and
// another execution system give 0x4 + 0x8 = 0xC.
enum InterfaceDifference : int32_t {
    kSameInterface = 0,
    kOtherPattern = 0x1,
    kOtherPane = 0x2,
    kOtherPriority = 0x4,
    kOtherExecSystem = 0x8,
    kOtherReentrancy = 0x20,
    kOtherScope = 0x80,
    kUnlikeAnyUnit = 0x100,
};
// Lets |= yield the enum type again. As a bit mask, the -1 below would show every flag, so callers
// must test for it before they look at single bits.
FLAGS(InterfaceDifference)
constexpr int32_t kNotCompared = -1;

// Returns -1 if the unit is no item of the library, or if there is no library.
static int32_t ScopeIn(OrNull<LinkObj*> library, const LinkIdentity& member, const char* complaint)
{
    if (!library)
        return -1;
    const int32_t scope = Component<IJQLibrary>::Get().GetScopeOfMember(library, member);
    if (scope < 0)
        DBG_REPORT(kDWarnInternal, complaint);
    return scope;
}

static InterfaceDifference ComparePanes(const TDR& unitPane, const TDR& memberPane)
{
    constexpr int32_t kPaneComparison = kCmpAnyTypedef | kCmpCallable | kCmpClassesOnly | kCmpNoTypedefs;
    // Terminals are compared only if the patterns agree, so at most one of the two pane bits is
    // set.
    if (TDRFunction(unitPane).GetConPanePattern() != TDRFunction(memberPane).GetConPanePattern())
        return kOtherPattern;
    return memberPane.CmpTD(unitPane, kPaneComparison) ? kOtherPane : kSameInterface;
}

int32_t Gexon::CompareInterface(LinkRef* other, OrNull<void*> errList, OrNull<void*> reply)
{
    if (!IsStandardFamily(Kind()))
        return 0;
    // A mismatch between errList and reply is only reported, and the comparison goes on.
    if (errList && !reply)
        DBG_REPORT(kDWarnInternal, "Gexon::CompareInterface: Did you really mean not to pass the reply?");
    if (reply && !errList)
        DBG_REPORT(kDWarnInternal, "Gexon::CompareInterface: reply is useless unless we have an errList!");
    if (!other) {
        DBG_REPORT(kDWarnInternal, "Gexon::CompareInterface: NULL otherKQlinkRef pass in!");
        return kNotCompared;
    }
    // The kind is tested first. The cast then has to be dynamic, because LinkRef itself doesn't
    // offer MemberInterface.
    const auto* member = other->InheritsFrom(kMemberRef) ? dynamic_cast<const MemberInterface*>(other) : nullptr;
    if (!member) {
        DBG_REPORT(kDWarnInternal, "Gexon::CompareInterface: Can only handle UDClassLibToMemberKQLinkRef!");
        return kNotCompared;
    }
    const MemberFacts& saved = member->Facts();
    // MemberFacts starts with isStatic true, so facts that were never filled in end here too.
    if (saved.isStatic)
        return kUnlikeAnyUnit;
    // A target that isn't loaded counts as no difference. If loading was tried, the unit's missing
    // link object is still reported first, and the same answer follows below.
    if (!other->GetRefee() && !other->HasFlags(kRefLoadTried))
        return 0;
    if (!m_linkObj) {
        DBG_REPORT(kDWarnInternal, "Gexon::CompareInterface: Couldn't get LinkObj");
        return kNotCompared;
    }
    if (!other->GetRefee())
        return 0;
    if (!other->GetRefer())
        DBG_REPORT(kDWarnInternal, "Gexon::CompareInterface: Unable to get the otherKQlinkRef Library");

    constexpr int32_t kScopeWithoutItem = 1;
    // A unit outside a class gets -1 here, which the comparison below replaces by
    // kScopeWithoutItem. A saved scope of 1 then matches, while 2 sets kOtherScope.
    const int32_t ownScope = ScopeIn(IsClassMember() ? m_library : nullptr, m_linkObj->Identity(),
                                     "Gexon::CompareInterface: KQ has a library, but couldn't find itself in library");
    const int32_t otherScope = ScopeIn(other->GetRefer(), other->GetRefee()->Identity(),
                                       "Gexon::CompareInterface: otherKQlinkRef has a library, but couldn't find itself in library");
    InterfaceDifference differences = ComparePanes(m_cpTM, saved.connectorPane);
    // If the member's own scope is unknown, scopes aren't compared at all.
    if (otherScope >= 0 && otherScope != (ownScope < 0 ? kScopeWithoutItem : ownScope))
        differences |= kOtherScope;
    // The cast reduces the masked bits to yes or no. Otherwise a masked value such as 8 would
    // differ from true.
    if (IsReentrant() != bool(saved.persistFlags1 & kKQAnyReentrant))
        differences |= kOtherReentrancy;
    if (m_prefExecSystem != saved.prefExecSystem)
        differences |= kOtherExecSystem;
    if (m_priority != saved.priority)
        differences |= kOtherPriority;
    return differences;
}

// Returns the unit's name as a member of the class that the library object describes.
static LinkIdentity MemberIdentity(LinkObj* library, const Gexon* unit)
{
    QualifiedName name = library->Identity().GetName();
    // Appends the unit's simple name behind the library's parts: a library name of two parts gives
    // a member name of three.
    OrThrow(name.InsertPart(unit->m_identity.SimpleName(), name.GetNumParts()));
    return LinkIdentity::LinkIdentityOrEmptyPath(name, unit->GetContext(), nullptr);
}

int32_t Gexon::CheckDynamicDispatchInterface(OrNull<void*> errList, OrNull<void*> reply)
{
    enum Scope : int32_t { kPrivate = 2, kCommunity = 4 };  // in which no member can be overridden
    // Shares its bit with kOtherPane, so callers can't tell a wrong scope from another pane by the
    // number.
    constexpr InterfaceDifference kWrongScope = kOtherPane;
    // Class membership is settled here, because the code below uses m_library without a test.
    if (m_instrState & kKQNeedsTypeProp || Kind() != kStandardKQ || IsClone() || !IsClassMember())
        return 0;
    IUDClass& classes = Component<IUDClass>::Get();
    // The scope matters only if the library refers to this unit as a member and the unit has a
    // dispatch input.
    if (FindLinkRefInList(m_library->GetRefs(), m_identity, kMemberRef, false) && classes.FindDynamicDispatchInputTerminal(this) != -1) {
        const int32_t scope = Component<IJQLibrary>::Get().GetScopeOfMember(m_library, m_identity);
        if (scope == kPrivate || scope == kCommunity)
            return kWrongScope;
    }
    LinkRef* farthest = nullptr;
    LinkObj* ancestor = m_library;
    // Each find replaces the one before, so the last one is farthest up. An ancestor without the
    // member doesn't end the walk: if only the grandparent has it, the grandparent's is compared.
    while (classes.GetParentLibrary(ancestor, &ancestor) == kNoErr) {
        if (!ancestor)
            return kNotCompared;
        if (LinkRef* found = FindLinkRefInList(ancestor->GetRefs(), MemberIdentity(ancestor, this), kAnyMemberRef, false))
            farthest = found;
    }
    // A member that no ancestor has overrides nothing, and so has no differences.
    return farthest ? CompareInterface(farthest, errList, reply) : 0;
}
