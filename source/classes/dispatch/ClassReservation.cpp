/*
 * Reserves and releases whole class hierarchies, and the units that dispatched calls can reach, by
 * walking from a class down to its descendants and handing each unit to a KQReservation. Each
 * class keeps its own count, while the lists of who reserved a hierarchy are kept at its topmost
 * class. A mark on the topmost library stops a walk from starting again inside itself. After the
 * last release the dispatch tables are cleared and postponed changes between good and bad are
 * caught up on. Tables that must change while in use are rebuilt between a counted release and a
 * counted renewal for the listed users.
 */
#include "classes/dispatch/ClassReservation.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/dispatch/DispatchTables.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "exec/dataspace/DataSpace.h"
#include "units/Gexon.h"
#include "units/KQReservation.h"
#include <algorithm>

// Marks a library or API as in use. While it is, changes between good and bad are postponed.
static void SetReservedMark(LinkObj* object, bool on) { on ? object->SetFlags(kObjRecalcPending) : object->ClearFlags(kObjRecalcPending); }
void UDClassLibrary::SetReservedFlag(bool on) { SetReservedMark(this, on); }

// The walks use the library of each class they enter without testing it again, so a class without
// one must count as not good.
static bool IsGood(const OMUDClass* cls) { return cls->GetLibrary() && !cls->GetLibrary()->IsBad(); }
static bool IsTopmost(OMUDClass* cls) { return cls->GetTopmostClass() == cls; }

// -- Remembering who has reserved a hierarchy

template <class Reserver> static void Remember(std::vector<Reserver*>* list, Reserver* reserver, bool once)
{
    // Ordinary reservations add an entry each time, so one reserver may be listed repeatedly. A
    // counted renewal must not add another, because the counted release before it left the entry
    // in place.
    if (!reserver || (once && std::find(list->begin(), list->end(), reserver) != list->end()))
        return;
    if (CodeOf([&] { list->push_back(reserver); }))
        DBG_REPORT(kDAbort, "Memory full. Cannot reserve udclass.");
}

template <class Reserver> static void Forget(std::vector<Reserver*>* list, Reserver* reserver)
{
    // Removes one entry only, to match the one that an ordinary reservation added. A reserver that
    // was listed twice stays listed once.
    if (const auto found = std::find(list->begin(), list->end(), reserver); found != list->end())
        list->erase(found);
}

void ForgetReserver(const void* unitOrDataSpace)
{
    // Unlike Forget, this removes every entry of the reserver, in all classes and all three lists.
    // The pointer is only compared, so it may be of either kind. The loop ends at the first index
    // without a class.
    for (int32_t i = 0; OMClass* const cls = OMUDClassMgr::MMgr ? OMUDClassMgr::MMgr->ClassAt(i) : nullptr; i++) {
        ClassReservationState& by = static_cast<OMUDClass*>(cls)->Reservation();
        std::erase(by.units, unitOrDataSpace);
        std::erase(by.dataSpaces, unitOrDataSpace);
        std::erase(by.callers, unitOrDataSpace);
    }
}

// -- Hierarchies, from the topmost class down

static void ReserveUDClassHierarchy(OMUDClass* cls, KQReservation& reservation)
{
    ClassReservationState& state = cls->Reservation();
    // If the class was entered before, neither its count nor its descendants may be touched again.
    if (!reservation.EnterOnce(cls))
        return;
    // wasReserved is looked at, and cleared, only if the count is 0. It is set when a counted
    // release brought the count to 0; the library is still marked then, so the renewal isn't a
    // first reservation.
    const bool isFirst = !state.count && !std::exchange(state.wasReserved, false);
    // Only the topmost class counts every reservation; the others just hold 1 while the hierarchy
    // is reserved. After three reservations the topmost class has 3 and a child has 1.
    state.count = !state.count ? 1 : state.count + IsTopmost(cls);
    if (Gexon* const control = cls->GetControlKQ())
        reservation.VisitUnit(control);
    // Loops over a copy, so that the loop stays valid even if a visit changes the list of
    // children.
    for (OMUDClass* const child : std::vector(cls->Children()))
        if (IsGood(child))
            ReserveUDClassHierarchy(child, reservation);
    if (isFirst)
        cls->GetLibrary()->SetReservedFlag(true);
}

// Returns true if this class and all the good descendants visited have become free. A counted
// release never returns true.
static bool UnreserveUDClassHierarchy(OMUDClass* cls, KQReservation& reservation)
{
    ClassReservationState& state = cls->Reservation();
    const bool isCounted = reservation.GetKind() == KQReservation::kCounted;
    const int32_t before = state.count;
    if (!reservation.EnterOnce(cls) || (!before && isCounted))
        return false;
    // Parents are handled before their children, so a child can follow its parent's new count. If
    // the topmost class goes from 2 to 1, a child keeps its 1; when the topmost class reaches 0,
    // the child drops to 0, and then the child's own children do.
    if (before && IsTopmost(cls))
        state.count--;
    else if (before && !cls->GetParentClass()->ReservationCount())
        state.count = 0;
    bool isFree = !state.count && !isCounted;
    if (!state.count && isCounted)
        state.wasReserved = true;
    if (Gexon* const control = cls->GetControlKQ())
        reservation.VisitUnit(control);
    // Saved before the results of the children are mixed in: whether this class goes on the list
    // depends on its own count alone.
    const bool isLast = isFree;
    for (OMUDClass* const child : std::vector(cls->Children()))
        if (IsGood(child))
            isFree &= UnreserveUDClassHierarchy(child, reservation);
    // Descendants are added before their ancestors, because this comes after the loop.
    if (isLast)
        reservation.AddToUnreserveAfterList(cls);
    return isFree;
}

// Returns the topmost class and marks it. Returns null if its hierarchy is already being reserved.
static OMUDClass* BeginWith(OrNull<OMUDClass*> cls)
{
    OMUDClass* const top = cls ? cls->GetTopmostClass() : nullptr;
    const bool isFree = top && top->GetLibrary() && !top->GetLibrary()->HasClassFlags(kClassReserving);
    if (isFree)
        top->GetLibrary()->SetClassFlags(kClassReserving);
    return isFree ? top : nullptr;
}

namespace {

// Takes back the mark that BeginWith has set, on every way out. If the mark stayed, BeginWith
// would return null for this hierarchy from then on.
struct HierarchyGuard {
    ~HierarchyGuard() { library->ClearClassFlags(kClassReserving); }
    UDClassLibrary* const library;
};

}  // namespace

void ReserveUDClass_Internal(OrNull<OMUDClass*> cls, KQReservation& reservation)
{
    OMUDClass* const top = BeginWith(cls);
    if (!top)
        return;
    const HierarchyGuard guard{top->GetLibrary()};
    // Must come before the walk, which enters the topmost class. A reservation that reaches the
    // same hierarchy along several paths is thus remembered once.
    if (!reservation.WasVisited(top)) {
        const KQReservation::Root& root = reservation.GetRoot();
        const bool once = reservation.GetKind() == KQReservation::kCounted;
        Remember(&top->Reservation().units, root.unit, once);
        Remember(&top->Reservation().dataSpaces, root.dataSpace, once);
        Remember(&top->Reservation().callers, root.caller, once);
    }
    ReserveUDClassHierarchy(top, reservation);
}

bool UnreserveUDClass_Internal(OrNull<OMUDClass*> cls, KQReservation& reservation)
{
    OMUDClass* const top = BeginWith(cls);
    if (!top)
        return false;
    const HierarchyGuard guard{top->GetLibrary()};
    // A counted release keeps the entries, since the same users are about to renew their
    // reservations.
    if (!reservation.WasVisited(top) && reservation.GetKind() == KQReservation::kOrdinary) {
        const KQReservation::Root& root = reservation.GetRoot();
        Forget(&top->Reservation().units, root.unit);
        Forget(&top->Reservation().dataSpaces, root.dataSpace);
        Forget(&top->Reservation().callers, root.caller);
    }
    return UnreserveUDClassHierarchy(top, reservation);
}

// -- Calls that are dispatched

static int32_t IndexOf(OMUDClass* cls, UDClassAPILinkObj* api)
{
    if (!api->GetKQ())
        ResolveImplementingUnit(api);
    // Asked again because resolving may not have found a unit.
    if (!api->GetKQ())
        return DispatchTable::kNoIndex;
    const int32_t index = api->DispatchIndex();
    // The stored index counts only while the tables of the class are built. Otherwise the method
    // is looked up by the simple name of its unit.
    const bool isKnown = index != DispatchTable::kNoIndex && cls->AreTablesBuilt();
    return isKnown ? index : cls->GetDispatchIndex(api->GetKQ()->m_identity.SimpleName());
}

static OMUDClass* ClassOf(const UDClassAPILinkObj* api) { return api->GetClassLibrary() ? api->GetClassLibrary()->GetClass() : nullptr; }

// Returns true for the unit that the reservation is made for: it is in use already, and may call itself through its class.
static bool IsReservedFor(const KQReservation::Root& root, const Gexon* unit)
{
    return root.caller == unit || (root.dataSpace && root.dataSpace->Header()->unit == unit);
}

// Returns the unit that the class has for the method, or null if it is inherited. The unit is reserved even if it is running by itself:
// that run may end before the callers of the method do, and each caller releases what it has reserved.
static Gexon* OwnTarget(OMUDClass* cls, const KQReservation& reservation, OrNull<const Gexon*> inherited, int32_t index)
{
    // If the parent's entry is unit U and the child's entry is U as well, the child gets null
    // here, so U is visited for the parent only.
    Gexon* const unit = cls->GetDispatchTable().GetDispatchEntryUnit(index);
    return unit && unit != inherited && !IsReservedFor(reservation.GetRoot(), unit) ? unit : nullptr;
}

static void ReserveAPIHierarchy(OMUDClass* cls, KQReservation& reservation, UDClassAPILinkObj* api, OrNull<const Gexon*> inherited, int32_t index)
{
    if (Gexon* const unit = OwnTarget(cls, reservation, inherited, index)) {
        reservation.VisitDataSpace(unit->m_execution.dataBlock);
        reservation.VisitUnit(unit);
    }
    // The API is marked even if the class has no unit of its own for the method.
    SetReservedMark(api, true);
    // A bad child is left out together with everything below it. The index is passed on unchanged,
    // as the method has the same place in the tables of the descendants.
    for (UDClassAPILinkObj* const child : api->ChildAPIs())
        if (OMUDClass* const childClass = child->IsBad() ? nullptr : ClassOf(child))
            ReserveAPIHierarchy(childClass, reservation, child, api->GetKQ(), index);
}

// Mirrors ReserveAPIHierarchy, but the result tells only whether this API became free; those of
// its children are dropped.
static bool UnreserveAPIHierarchy(OMUDClass* cls, KQReservation& reservation, UDClassAPILinkObj* api, OrNull<const Gexon*> inherited, int32_t index)
{
    if (Gexon* const unit = OwnTarget(cls, reservation, inherited, index)) {
        reservation.VisitDataSpace(unit->m_execution.dataBlock);
        reservation.VisitUnit(unit);
    }
    bool hasBadChild = false;
    for (UDClassAPILinkObj* const child : api->ChildAPIs()) {
        hasBadChild |= child->IsBad();
        if (OMUDClass* const childClass = child->IsBad() ? nullptr : ClassOf(child))
            (void)UnreserveAPIHierarchy(childClass, reservation, child, api->GetKQ(), index);
    }
    const Gexon* const own = api->GetKQ();
    // Read after the visits above, which may have changed the counts. A counted release leaves the
    // mark on, since a renewal follows.
    const bool isFree = own && !(own->m_execution.reservedCount + own->m_execution.reservedCount2) && reservation.GetKind() == KQReservation::kOrdinary;
    if (!isFree)
        return false;
    SetReservedMark(api, false);
    // The mark must be gone by now, because changes between good and bad are postponed while it is
    // set.
    if (hasBadChild || (own->m_linkObj && own->m_linkObj->IsBad()))
        (void)api->RecalculateGoodBadState();
    return true;
}

void ReserveUDClassAPI_Internal(OMUDClass* cls, KQReservation& reservation, UDClassAPILinkObj* api)
{
    // A call that isn't dispatched needs the class of the API itself, which needn't be cls, and
    // reserves that class's entire hierarchy.
    if (!IsDispatchedUsage(api->Usage()))
        return ReserveUDClass_Internal(ClassOf(api), reservation);
    // Nothing is inherited at the starting point, so the entry of cls counts even if it came from
    // an ancestor. Without an index nothing is reserved.
    if (const int32_t index = IndexOf(cls, api); index >= 0)
        ReserveAPIHierarchy(cls, reservation, api, nullptr, index);
}

bool UnreserveUDClassAPI_Internal(OMUDClass* cls, KQReservation& reservation, UDClassAPILinkObj* api)
{
    if (!IsDispatchedUsage(api->Usage()))
        return UnreserveUDClass_Internal(ClassOf(api), reservation);
    const int32_t index = IndexOf(cls, api);
    return index >= 0 && UnreserveAPIHierarchy(cls, reservation, api, nullptr, index);
}

// -- After the last reservation

static void ReleaseLibraries(OMUDClass* cls)
{
    cls->GetLibrary()->SetReservedFlag(false);
    for (OMUDClass* const child : cls->Children())
        if (child->GetLibrary())
            ReleaseLibraries(child);
}

static void RecalculateBadLibraries(OMUDClass* cls)
{
    if (cls->GetLibrary()->IsBad())
        (void)cls->GetLibrary()->RecalculateGoodBadState();
    // A copy again, since recalculating may change the list of children.
    for (OMUDClass* const child : std::vector(cls->Children()))
        if (child->GetLibrary())
            RecalculateBadLibraries(child);
}

static void ForgetDispatchIndexes(OMUDClass* cls, Relatives with)
{
    if (cls->GetLibrary())
        for (UDClassAPILinkObj* const api : cls->GetLibrary()->APIs().All())
            if (!api->GetParentAPI())
                SetDispatchIndexRecursively(api, DispatchTable::kNoIndex);
    if (with & kDescendants)
        for (OMUDClass* const child : cls->Children())
            ForgetDispatchIndexes(child, with);
}

void AfterUnreserveClearDynKQTable(OMUDClass* cls)
{
    // When the topmost class is released, the tables of all its descendants are cleared, including bad classes that weren't reserved.
    const Relatives with = IsTopmost(cls) ? kDescendants : kNoRelatives;
    ClearDispatchTables(cls, with);
    ForgetDispatchIndexes(cls, with);
    if (!cls->GetLibrary() || !IsTopmost(cls))
        return;
    // All marks in the hierarchy are removed before the first library is recalculated, so that no
    // relative is still marked when a change spreads.
    ReleaseLibraries(cls);
    RecalculateBadLibraries(cls);
}

// Each root names exactly one user, in the field that fits its list. A user listed twice yields
// two roots.
static std::vector<KQReservation::Root> RequestsFor(const ClassReservationState& state)
{
    std::vector<KQReservation::Root> all;
    for (Gexon* const unit : state.units)
        all.push_back({.unit = unit});
    for (DataSpace* const dataSpace : state.dataSpaces)
        all.push_back({.dataSpace = dataSpace});
    for (Gexon* const caller : state.callers)
        all.push_back({.caller = caller});
    return all;
}

// Releases and renews the reservations of all units that use the classes. The classes don't become free in between.
void RebuildDispatchTablesUnderReservation(OMUDClass* cls)
{
    // The same copy serves both calls below, so exactly those who were released are renewed.
    const std::vector<KQReservation::Root> users = RequestsFor(cls->GetTopmostClass()->Reservation());
    // Reserves memory first: without any, the only way out half-way would be to stop the engine.
    const LettingGo memory;
    ReserveUnreserveAllCounted(users, false);
    (void)BuildDispatchTables(cls, kAllRelatives);
    // Must run whatever the build returned. Otherwise the counts would stay too low for the
    // releases that the users still make.
    ReserveUnreserveAllCounted(users, true);
}

// -- Good and bad classes

static MgErr Retest(UDClassLibrary* library)
{
    // Libraries in packed form aren't tested and count as successful.
    const bool isPacked = library->IsJQLibp() || library->Identity().IsInPackedLibrary();
    return isPacked ? kNoErr : library->TestIfSelfChangedGoodBadState();
}

// The children of a transfer class are tested as well, because it passes on to them the methods that must be overridden.
MgErr RetestGoodBadStateOfHierarchy(UDClassLibrary* library, bool includeSelf)
{
    if (const MgErr err = includeSelf ? Retest(library) : kNoErr)
        return err;
    // With a transfer child T and an ordinary child N, the children of T are tested but not T
    // itself, and N is tested but not its children. The first error ends the search.
    for (UDClassLibrary* const child : library->ChildLibraries())
        if (const MgErr err = child->IsTransferClass() ? RetestGoodBadStateOfHierarchy(child, false) : Retest(child))
            return err;
    return kNoErr;
}
