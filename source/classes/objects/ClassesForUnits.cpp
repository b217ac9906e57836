// Operations on classes for units and the linker.
#include "classes/objects/ClassesForUnits.h"
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/api/MemberItems.h"
#include "classes/dispatch/ClassReservation.h"
#include "classes/dispatch/DispatchTables.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/JQExcept.h"
#include "units/Gexon.h"
#include "units/KQKinds.h"
#include "units/KQReservation.h"
#include <algorithm>

namespace {

// The downcast is valid only for members of a class, so the test has to come first. Other units
// give null.
UDClassLibrary* LibraryOf(const Gexon* unit) { return unit->IsClassMember() ? static_cast<UDClassLibrary*>(unit->m_library) : nullptr; }

// Null and link objects of other kinds give null, so callers can pass whatever the linker hands
// them and test only the result.
UDClassAPILinkObj* APIOf(OrNull<LinkObj*> object)
{
    return object && object->InheritsFrom(UDClassAPILinkObj::kType) ? static_cast<UDClassAPILinkObj*>(object) : nullptr;
}

// Returns the entry points that the unit implements in its class.
std::vector<UDClassAPILinkObj*> APIsOfMember(const Gexon* unit)
{
    std::vector<UDClassAPILinkObj*> apis;
    UDClassLibrary* const library = LibraryOf(unit);
    if (!library || !unit->m_linkObj)
        return apis;
    // Goes backwards from the unit to the class libraries that refer to it as a member. One
    // reference can stand for several usages, and each of them is looked up under the unit's
    // simple name, so a unit can yield several entry points.
    for (LinkRefIterator refs(unit->m_linkObj->GetRefdBy(), UDClassLibToMemberKQLinkRef::kType); refs.More(); refs.Next())
        for (const InvokeUsage usage : static_cast<const UDClassLibToMemberKQLinkRef*>(refs.Current())->GetUsageForLinkRef())
            if (UDClassAPILinkObj* const api = library->APIs().FindClassAPI(usage, unit->m_identity.SimpleName(), nullptr))
                apis.push_back(api);
    return apis;
}

// Adds all APIs below this one, each of them once.
void AddOverridingAPIs(UDClassAPILinkObj* api, std::vector<LinkObj*>* found)
{
    // The list also serves as the record of what was visited. An API already in it is taken as
    // done together with everything below it, which keeps the recursion finite.
    for (UDClassAPILinkObj* const child : api->ChildAPIs())
        if (std::find(found->begin(), found->end(), child) == found->end()) {
            found->push_back(child);
            AddOverridingAPIs(child, found);
        }
}

// Collects the callers of this API and of those below it that still lead to the same member. If B
// inherits the method of A and C overrides it, calls through B are added, but the branch of C is
// skipped with all its descendants. A unit with two references to an API is added twice.
void AddCallers(UDClassAPILinkObj* api, const Gexon* member, std::vector<Gexon*>* callers)
{
    for (LinkRefIterator refs(api->GetRefdBy(), KQToUDClassAPILinkRef::kType); refs.More(); refs.Next())
        if (Gexon* const caller = static_cast<const KQToUDClassAPILinkRef*>(refs.Current())->Caller())
            callers->push_back(caller);
    for (UDClassAPILinkObj* const child : api->ChildAPIs())
        if (child->GetKQ() == member)
            AddCallers(child, member, callers);
}

// A static member forbids overriding. Without a member reference there is nothing to forbid it.
bool MustNotBeOverridden(OrNull<const UDClassLibToMemberKQLinkRef*> member) { return member && member->Facts().isStatic; }

class ClassesForUnits : public IUDClass {
public:
    // Only the control of a class can answer true. Other units, and controls without an owning
    // class, give null for udClass and so false.
    bool ShouldDodgeRemoval(Gexon* unit) override
    {
        LinkObj* const udClass = unit->IsControlKQ() ? static_cast<ControlKQ*>(unit)->GetOwningClass() : nullptr;
        return udClass && static_cast<UDClassLibrary*>(udClass)->DataInstOfHeritageExists();
    }
    // The leading :: selects the free function. Without it the name would mean this method, which
    // would call itself without end.
    LinkObj* GetEldestAPI(OrNull<LinkObj*> object) override { return APIOf(object) ? ::GetEldestAPI(APIOf(object)) : nullptr; }
    void GetImpliedRefees(LinkObj* object, std::vector<LinkObj*>* refees) override
    {
        // A dispatched call may end in any override, so an API implies all APIs below it.
        if (UDClassAPILinkObj* const own = APIOf(object))
            return AddOverridingAPIs(own, refees);
        // Other objects imply the overrides of each API they refer to. An API that the object
        // itself overrides is left out, so an override doesn't pull in its siblings just by
        // referring to its parent.
        for (LinkRefIterator refs(object->GetRefs(), kLinkBaseType); refs.More(); refs.Next())
            if (UDClassAPILinkObj* const api = APIOf(refs.Current()->GetRefee()); api && !api->IsOverriddenBy(object))
                AddOverridingAPIs(api, refees);
    }
    void GetImpliedAPIRefees(OrNull<LinkObj*> method, std::vector<LinkObj*>* refees) override
    {
        if (UDClassAPILinkObj* const api = APIOf(method))
            AddOverridingAPIs(api, refees);
    }
    bool OnlyCallsParent(const LinkRef* toMethod) override
    {
        return toMethod->InheritsFrom(KQToUDClassAPILinkRef::kType) && static_cast<const KQToUDClassAPILinkRef*>(toMethod)->OnlyCallsParent();
    }
    Gexon* GetDispatchedKQ(const LinkObj* object) override
    {
        // The cast is needed only because APIOf takes a mutable object; nothing is changed through
        // it.
        const UDClassAPILinkObj* const api = APIOf(const_cast<LinkObj*>(object));
        return api && IsDispatchedUsage(api->Usage()) ? api->GetKQ() : nullptr;
    }
    MgErr APIIdentToKQIdent(const LinkIdentity& method, LinkIdentity* unit) override
    {
        // The assignment happens after the conversion has returned, so *unit keeps its old value
        // if the conversion throws.
        return CodeOf([&] { *unit = ::APIIdentToKQIdent(method); });
    }
    int32_t MarkAppRefers_API(Gexon* unit, uint64_t mark, uint64_t visited) override
    {
        int32_t count = 0;
        // APIs that already carry the visited flags are passed over, so they add nothing to the
        // count.
        for (UDClassAPILinkObj* const api : APIsOfMember(unit))
            if (!api->HasFlags(visited))
                count += LinkObj::MarkAppRefers(api, mark, visited);
        return count;
    }
    int32_t FindDynamicDispatchInputTerminal(OrNull<Gexon*> unit) override { return DynamicDispatchTerminalIndex(unit); }
    void GetDispatchedCallers(Gexon* member, std::vector<Gexon*>* callers) override
    {
        for (UDClassAPILinkObj* const api : APIsOfMember(member))
            AddCallers(api, member, callers);
    }
    bool OverridesMemberThatForbidsIt(Gexon* unit, Bool32 asksAPIs) override
    {
        UDClassLibrary* library = LibraryOf(unit);
        const std::string& name = unit->m_identity.SimpleName();
        if (asksAPIs && library) {
            // Starts at the entry of the unit's own class and climbs to the parents until a static
            // member is found. The pointer becomes the answer: it is null if the climb ran out of
            // parents.
            UDClassAPILinkObj* api = library->APIs().FindClassAPI(kAPIMethod, name, nullptr);
            while (api && !MustNotBeOverridden(api->GetMemberRef()))
                api = api->GetParentAPI();
            return api;
        }
        // Without the APIs, the search compares member file names in the parent libraries. The
        // condition steps to the parent before the first pass, so the unit's own class isn't
        // searched: for C below B below A it looks in B, then in A.
        while (library && (library = library->GetParentClassLibrary()))
            for (LinkRefIterator refs(library->GetRefs(), UDClassLibToMemberKQLinkRef::kType); refs.More(); refs.Next())
                if (refs.Current()->Identity().FileName() == name && MustNotBeOverridden(static_cast<UDClassLibToMemberKQLinkRef*>(refs.Current())))
                    return true;
        return false;
    }
    MgErr GetParentLibrary(LinkObj* classLibrary, LinkObj** parent) override
    {
        *parent = static_cast<UDClassLibrary*>(classLibrary)->GetParentClassLibrary();
        // A class without a parent is reported as an error, with *parent already set to null.
        return *parent ? kNoErr : kNotFoundErr;
    }
    JQGuidType FindFriendshipGuid(const LinkObj* classLibrary, const QualifiedName& library) override
    {
        return static_cast<const UDClassLibrary*>(classLibrary)->GetFriendshipGUID(library);
    }

    MgErr ReserveUDClass(void* classLibrary, void* reservation) override
    {
        // A void pointer must be cast back to the type it was made from, here LinkObj, before the
        // downcast. Going straight to the library would give a wrong address if LinkObj weren't at
        // its start. A library without a class has nothing to reserve, which counts as success.
        if (OMUDClass* const cls = static_cast<UDClassLibrary*>(static_cast<LinkObj*>(classLibrary))->GetClass())
            ReserveUDClass_Internal(cls, *static_cast<KQReservation*>(reservation));
        return kNoErr;
    }
    MgErr UnreserveUDClass(void* classLibrary, void* reservation) override
    {
        if (OMUDClass* const cls = static_cast<UDClassLibrary*>(static_cast<LinkObj*>(classLibrary))->GetClass())
            (void)UnreserveUDClass_Internal(cls, *static_cast<KQReservation*>(reservation));
        return kNoErr;
    }
    MgErr ReserveUDClassAPI(void* omUDClass, void* reservation, LinkObj* api) override
    {
        // Here the caller passes the class itself and not its library, so a single cast is enough.
        ReserveUDClassAPI_Internal(static_cast<OMUDClass*>(omUDClass), *static_cast<KQReservation*>(reservation), APIOf(api));
        return kNoErr;
    }
    MgErr UnreserveUDClassAPI(void* omUDClass, void* reservation, LinkObj* api) override
    {
        (void)UnreserveUDClassAPI_Internal(static_cast<OMUDClass*>(omUDClass), *static_cast<KQReservation*>(reservation), APIOf(api));
        return kNoErr;
    }
    void* GetTargetUDClass(OrNull<LinkObj*> api) override
    {
        UDClassAPILinkObj* const target = APIOf(api);
        // Resolution is tried only while the API has no unit. If the attempt finds none, the next
        // call tries again.
        if (target && !target->GetKQ())
            ResolveImplementingUnit(target);
        return target && target->GetClassLibrary() ? target->GetClassLibrary()->GetClass() : nullptr;
    }
    void ReplaceOldValues(DataSpace* dataSpace) override
    {
        if (OMUDClassMgr::MMgr)
            OMUDClassMgr::MMgr->ReplaceOldValues(dataSpace);
    }
    // As in GetEldestAPI, the :: here and in the next method keeps them from calling themselves.
    void AfterUnreserveClearDynKQTable(void* omUDClass) override { ::AfterUnreserveClearDynKQTable(static_cast<OMUDClass*>(omUDClass)); }
    void ForgetReserver(const void* unitOrDataSpace) override { ::ForgetReserver(unitOrDataSpace); }
};

}  // namespace

IUDClass* GetClassesForUnits()
{
    static ClassesForUnits classes;
    return &classes;
}
