/*
 * Keeps a class in step with the units behind its members. When a unit is bound or unbound,
 * PatchCore sets it in the APIs that the member implements, then in the class's member list, then
 * passes it down to descendant classes, and finally compares it with the facts saved on the
 * member's item. NewlyAdded puts a member in both the library's identity list and the class's
 * list, and later calls use a position in the first as an index into the second. Removing and
 * renaming look up the APIs by the old name first, because the base class's work deletes the
 * reference or changes its name.
 */
#include "classes/api/MemberItems.h"
#include "classes/api/PropertyDefItem.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/dispatch/ClassReservation.h"
#include "classes/dispatch/DispatchTables.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryWatch.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/graph/KQToKQBaseLinkRef.h"
#include "units/KQHealth.h"
#include <algorithm>
#include <deque>

// -- References to members and to the private data

UDClassLibrary* UDClassLibToKQLinkRef::GetClassLibrary() const { return static_cast<UDClassLibrary*>(GetRefer()); }

MgErr UDClassLibToKQLinkRef::RefeeChanged()
{
    RefreshAttributes();
    return LinkKind::RefeeChanged();
}

MgErr UDClassLibToKQLinkRef::RefeeAccessScopeChanged()
{
    RefreshAttributes();
    return kNoErr;
}

// -- What a member is for

MemberKQItem* UDClassLibToMemberKQLinkRef::GetMember() const { return static_cast<MemberKQItem*>(GetReferItem()); }
const MemberFacts& UDClassLibToMemberKQLinkRef::Facts() const { return GetMember()->Facts(); }
// Must contain each usage that GetUsageForLinkRef can return. Unbinding and Remove search by this
// list, so the API of a usage left out would keep the old unit.
constexpr InvokeUsage kMemberUsages[] = {kAPIMethod, kAPIStaticRead, kAPIStaticWrite, kAPIDispatchedRead, kAPIDispatchedWrite};
static MemberList ListOf(bool isStatic) { return isStatic ? kStaticMembers : kDynamicMembers; }

// A dynamic read accessor in a property folder gives {kAPIMethod, kAPIDispatchedRead}, and a
// static one only {kAPIStaticRead}. A static member outside a property folder gives an empty list,
// so it implements no API. Reading is tested first: a member that passes both tests counts as a
// read accessor.
std::vector<InvokeUsage> UDClassLibToMemberKQLinkRef::GetUsageForLinkRef() const
{
    MemberKQItem* const member = GetMember();
    const bool isStatic = member->IsStaticMethod();
    std::vector<InvokeUsage> usages;
    if (!isStatic)
        usages.push_back(kAPIMethod);
    if (!member->Parent() || !member->Parent()->InheritsFrom(PropertyDefItem::kType))
        return usages;
    if (IsReadKQ(member))
        usages.push_back(isStatic ? kAPIStaticRead : kAPIDispatchedRead);
    else if (IsWriteKQ(member))
        usages.push_back(isStatic ? kAPIStaticWrite : kAPIDispatchedWrite);
    return usages;
}

// -- What the library remembers of a member

static TDR PaneOf(Gexon* unit) { return unit->GetCPTM().IsFunction() ? TDR(unit->GetCPTM()) : TDR(); }

// Either connectorPane or otherType is filled, depending on whether the unit's type is a function.
// A negative terminal index is what marks a member as static.
static void TakeFactsOf(Gexon* unit, MemberFacts* facts)
{
    facts->isStatic = DynamicDispatchTerminalIndex(unit) < 0;
    facts->connectorPane = PaneOf(unit);
    facts->otherType = facts->connectorPane ? TDR() : TDR(unit->GetCPTM());
    facts->persistFlags1 = unit->m_persistFlags1;
    facts->state = unit->m_instrState;
    facts->prefExecSystem = unit->m_prefExecSystem;
    facts->priority = unit->m_priority;
}

// With one pane missing the result is true, and with both missing it is false; CmpTD runs only if
// both exist. Labels count for static members, while dynamic ones are compared by kCmpCallable
// instead.
static bool PanesDiffer(Gexon* unit, const MemberFacts& facts, bool isStatic)
{
    constexpr int32_t kStaticPanes = kCmpNoTypedefs | kCmpClassesOnly | kCmpLabels,
                      kOverridingPanes = kCmpNoTypedefs | kCmpClassesOnly | kCmpCallable | kCmpAnyTypedef;
    const TDR& saved = facts.connectorPane;
    const TDR now = PaneOf(unit);
    return !saved || !now ? bool(saved) != bool(now) : saved.CmpTD(now, isStatic ? kStaticPanes : kOverridingPanes) != 0;
}

static bool FactsDiffer(Gexon* unit, const MemberFacts& facts)
{
    constexpr KQPersistFlags1 kComparedFlags[] = {kKQSubroutine, kKQAnyReentrant, kKQSharedClones};
    const bool isStatic = DynamicDispatchTerminalIndex(unit) < 0;
    // Each entry is compared as present or absent. If an entry covers several bits, a change from
    // one of its bits to another isn't a difference.
    const bool flagsDiffer = std::any_of(std::begin(kComparedFlags), std::end(kComparedFlags), [&](KQPersistFlags1 flags) {
        return bool(facts.persistFlags1 & flags) != bool(unit->m_persistFlags1 & flags);
    });
    return isStatic != facts.isStatic || flagsDiffer || (facts.state & kKQDebugCapable) != (unit->m_instrState & kKQDebugCapable) ||
           facts.prefExecSystem != unit->m_prefExecSystem || facts.priority != unit->m_priority ||
           (IsStandardFamily(unit->Kind()) && PanesDiffer(unit, facts, isStatic));
}

// Saves the present scope in any case, but reports a change only if a nonzero scope was saved
// before. The first call for a new item therefore doesn't mark its unit.
static bool RefreshMethodScope(MemberKQItem* member)
{
    const LibraryItem::Scope saved = member->SavedMethodScope(), now = member->GetMethodScope();
    member->SetSavedMethodScope(now);
    return saved && saved != now;
}

void UDClassLibToMemberKQLinkRef::RefreshAttributes()
{
    Gexon* const unit = GetKQFromLinkObj(GetRefee());
    MemberKQItem* const member = GetMember();
    if (!unit || !member)
        return;
    // The later tests are joined with |= and not ||, because they must run even if a difference is
    // already known: RecomputeAccessors and RefreshMethodScope also store new values.
    bool changed = FactsDiffer(unit, member->Facts());
    if (member->Parent() && member->Parent()->InheritsFrom(PropertyDefItem::kType))
        changed |= static_cast<PropertyDefItem*>(member->Parent())->RecomputeAccessors();
    changed |= RefreshMethodScope(member);
    if (changed) {
        unit->m_flags5 |= kKQCallsChanged;
        MarkKQOutdated(unit);
    }
    (void)SetOrClearBadKQLibrary(unit, true, nullptr, nullptr);
}

// -- Adding a member to the class

static MgErr EnterList(OMUDClass* cls, OrNull<Gexon*> unit, MemberList list)
{
    cls->InsertMemberKQ(unit, list);
    return cls->ConfirmLists(list);
}

MgErr UDClassLibToMemberKQLinkRef::NewlyAdded(CreateOrLoad how)
{
    UDClassLibrary* const library = GetClassLibrary();
    MgErr err = how == kCreated ? RetestGoodBadStateOfHierarchy(library, true) : kNoErr;
    if (err)
        return err;
    Gexon* const unit = GetKQFromLinkObj(GetRefee());
    // The unit itself decides between the lists if it is in memory; otherwise the facts from the
    // library's file do.
    const MemberList list = ListOf(unit ? DynamicDispatchTerminalIndex(unit) < 0 : GetMember()->IsStaticMethod());
    err = CodeOf([&] {
        // The identity is entered even without a unit, and EnterList then gets null. This gives
        // the member its place, which EnterClass looks up when the unit is bound later.
        library->MemberIdentities(list).push_back(Identity());
        return library->GetClass() ? EnterList(library->GetClass(), unit, list) : kNoErr;
    });
    if (err)
        return err;
    // Comes before the APIs are created, because GetUsageForLinkRef chooses usages by the static
    // flag saved in these facts.
    if (unit)
        TakeFactsOf(unit, &GetMember()->Facts());
    return CreateMemberAPIs(library, this, false);
}

// Sets the quiet flag for this load only, and leaves it set if the caller had set it already. A
// kKQKindErr is still returned, but it also marks the member as stubbed out, so that
// PatchStatusBad no longer reports the reference.
MgErr UDClassLibToMemberKQLinkRef::LoadRefeeInternal(LoadState* load)
{
    const bool wasQuiet = load->flags.Has(LoadStateFlags::kNoDlgForPolyKQInAppLibs);
    load->flags.Set(LoadStateFlags::kNoDlgForPolyKQInAppLibs);
    // Loading may delete this reference, so the watcher is asked before m_isStubbedOut is written.
    const LinkRefWatcher self(this);
    const MgErr err = LinkKind::LoadRefeeInternal(load);
    if (err == kKQKindErr && self.Get())
        m_isStubbedOut = true;
    if (!wasQuiet)
        load->flags.Clear(LoadStateFlags::kNoDlgForPolyKQInAppLibs);
    return err;
}

// -- Binding. The unit is passed down to all descendants that don't have a member of their own for the entry point.

static bool IsInPackedLibrary(LinkObj* object) { return object->IsJQLibp() || object->Identity().IsInPackedLibrary(); }

// Tests an override again after the unit that it overrides has changed.
static MgErr RetestOverride(UDClassAPILinkObj* api)
{
    LinkObj* const unit = api->GetKQ() ? api->GetKQ()->m_linkObj : nullptr;
    // A unit that is incomplete or in a packed library isn't tested again, but the API's refers
    // are told all the same.
    const MgErr err = unit && !unit->HasFlags(kObjIncomplete) && !IsInPackedLibrary(unit) ? unit->TestIfSelfChangedGoodBadState() : kNoErr;
    return err ? err : api->TellRefersIChanged();
}

// Walks down the class tree breadth first. Say B inherits from A, and C from B. If B takes over
// A's new unit, B is queued and C is tried next. If B keeps a unit of its own, it is only tested
// again as an override, and the walk doesn't go on to C. A child that already had the unit needs
// neither. An error doesn't end the walk; the first one is returned.
static MgErr HandDown(const std::vector<UDClassAPILinkObj*>& from, OrNull<Gexon*> unit)
{
    std::deque<UDClassAPILinkObj*> apis(from.begin(), from.end());
    MgErr first = kNoErr;
    const auto keep = [&first](MgErr err) { first = first ? first : err; };
    for (; !apis.empty(); apis.pop_front()) {
        UDClassAPILinkObj* const api = apis.front();
        for (UDClassAPILinkObj* const child : api->ChildAPIs()) {
            Gexon* const before = child->GetKQ();
            Gexon* const now = child->TrySetKQ(unit);
            if (now != before)
                apis.push_back(child);
            else if (now != unit)
                keep(RetestOverride(child));
        }
        keep(api->TellRefersIChanged());
    }
    return first;
}

// Sets the unit in the APIs that the member implements. A unit that is removed leaves the APIs of all usages, since the member may have
// been changed to another usage.
std::vector<UDClassAPILinkObj*> UDClassLibToMemberKQLinkRef::ImplementAPIs(OrNull<Gexon*> unit)
{
    std::vector<UDClassAPILinkObj*> apis;
    bool isLastThere = false;
    for (const InvokeUsage usage : unit ? GetUsageForLinkRef() : std::vector(std::begin(kMemberUsages), std::end(kMemberUsages))) {
        MgErr err = kNoErr;
        UDClassAPILinkObj* const api = GetClassLibrary()->APIs().FindClassAPI(usage, SimpleName(), &err);
        OrThrow(err);
        // Overwritten in each round, so after the loop it tells only about the last usage. With
        // {kAPIMethod, kAPIDispatchedRead}, a missing read API empties the result, although the
        // method API has been given the unit.
        isLastThere = api;
        if (!api)
            continue;
        api->SetKQ(unit);
        apis.push_back(api);
    }
    if (unit && !isLastThere)
        apis.clear();  // the class isn't complete yet: its children will look for the unit themselves
    return apis;
}

// The index in the identity list is the position in the class's list: for members {A, B, C}, B is
// set at 1. Does nothing if the class doesn't exist or the member isn't listed yet; NewlyAdded
// enters the unit in that case.
MgErr UDClassLibToMemberKQLinkRef::EnterClass(OrNull<Gexon*> unit)
{
    UDClassLibrary* const library = GetClassLibrary();
    const MemberList list = ListOf(GetMember()->IsStaticMethod());
    const std::vector<LinkIdentity>& members = library->MemberIdentities(list);
    const auto place = std::find(members.begin(), members.end(), Identity());
    if (!library->GetClass() || place == members.end())
        return kNoErr;
    return library->GetClass()->SetMemberKQ(unit, int32_t(place - members.begin()), list);
}

MgErr UDClassLibToMemberKQLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    if (newRefee)
        m_isStubbedOut = false;
    // Must be read before the base class runs, which replaces the refee.
    Gexon* const oldUnit = GetKQFromLinkObj(GetRefee());
    MgErr err = LinkKind::PatchCore(newRefee);
    if (err)
        return err;
    const MemoryWatch memory;
    Gexon* const unit = GetKQFromLinkObj(newRefee);
    // Only for a unit that leaves without a successor. One that is replaced is overwritten at its
    // position by EnterClass.
    if (oldUnit && !unit && GetClassLibrary()->GetClass())
        GetClassLibrary()->GetClass()->ClearMemberKQ(oldUnit);
    err = CodeOf([&] {
        const std::vector<UDClassAPILinkObj*> apis = ImplementAPIs(unit);
        // The class gets the unit before its descendants do, and if that fails they aren't told at
        // all.
        const MgErr classErr = EnterClass(unit);
        return classErr ? classErr : HandDown(apis, unit);
    });
    if (!err)
        RefreshAttributes();
    // Checked even if err is set, because a shortage of memory may also go unreported by the calls
    // above.
    if (memory.WasShort())
        GetClassLibrary()->SetClassFlags(kClassIncomplete);  // some callers may not have been told of the change
    return err;
}

// -- Removing a member: the class falls back to the unit that it inherits

static MgErr FallBackToParent(UDClassAPILinkObj* api)
{
    // Without a parent API the entry point ends up with no unit, and its refers aren't told here.
    const UDClassAPILinkObj* const parent = api->GetParentAPI();
    api->SetKQ(parent ? parent->GetKQ() : nullptr);
    return parent ? api->TellRefersIChanged() : kNoErr;
}

MgErr UDClassLibToMemberKQLinkRef::Remove(bool recurse)
{
    const AutoCloseOperation closing;
    // Watchers, not plain pointers, because removal may delete an API as well. The APIs are
    // collected for all usages while the reference and its name still exist, and are kept from
    // being purged until the fallback is done.
    std::vector<LinkObjWatcher> apis;
    (void)CodeOf([&] {  // without memory the member is removed all the same
        for (const InvokeUsage usage : kMemberUsages)
            apis.emplace_back(GetClassLibrary()->APIs().FindClassAPI(usage, SimpleName(), nullptr));
    });
    for (const LinkObjWatcher& api : apis)
        if (api.Get())
            api.Get()->AdjustPurgeability(false);
    // Deletes this reference: don't use its members from here on.
    const MgErr err = recurse ? LinkKind::RemoveRecurse() : LinkKind::RemoveNoRecurse();
    for (const LinkObjWatcher& api : apis) {
        if (!api.Get())
            continue;
        // If removal failed, the member still exists, so its APIs keep their units.
        if (!err)
            (void)FallBackToParent(static_cast<UDClassAPILinkObj*>(api.Get()));
        api.Get()->AdjustPurgeability(true);
        (void)api.Get()->Purge(0, 0);
    }
    return err;
}

// -- Renaming a member. Entry points that it introduces get the new name; those that it inherits are searched again.

static void RefreshClass(UDClassLibrary* library)
{
    ScopedLoadState load(library->Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
    (void)library->APIs().RefreshClassAPIs(load.Get());
    (void)library->RebuildMemberIdentityLists();
}

static void RenameAPIs(UDClassLibrary* library, const std::vector<LinkObjWatcher>& apis, const std::string& member, LinkObj::ReferAction action, bool mayFollow)
{
    for (const LinkObjWatcher& watcher : apis) {
        auto* const api = static_cast<UDClassAPILinkObj*>(watcher.Get());
        // The first API that is gone or inherited ends the loop, and the whole class is searched
        // again instead. APIs renamed in earlier rounds keep their new names.
        if (!mayFollow || !api || api->GetParentAPI())
            return RefreshClass(library);
        const LinkIdentity renamed = library->APIs().MakeClassAPIIdentity(api->Usage(), member);
        (void)api->UpdateName(renamed, action ? action : LinkObj::kRefsFollowFlagged);  // errors are reported by UpdateName
    }
    (void)library->RebuildMemberIdentityLists();
    for (UDClassLibrary* const child : library->ChildLibraries())
        (void)child->RebuildMemberIdentityLists();
}

void UDClassLibToMemberKQLinkRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    UDClassLibrary* const library = GetClassLibrary();
    // The name, the APIs and staysInClass are all worked out before the base class changes the
    // identity. A failed search throws here, while nothing has been renamed yet.
    const std::string oldName = SimpleName();
    const bool isStatic = GetMember()->IsStaticMethod();
    std::vector<LinkObjWatcher> apis;
    for (const InvokeUsage usage : GetUsageForLinkRef()) {
        MgErr err = kNoErr;
        apis.emplace_back(library->APIs().FindClassAPI(usage, oldName, &err));
        OrThrow(err);
    }
    // An unbound member counts as staying. A unit that moves out of the library's ownership makes
    // RenameAPIs refresh the class instead of renaming its entry points.
    const bool staysInClass = !GetRefee() || library->Identity().IsOwnerOf(newIdentity, true);
    LinkKind::UpdateNameCore(newIdentity, action);
    // If only the location has changed, the entry points keep their names and nothing more is
    // needed.
    if (newIdentity.FileName() == oldName)
        return;
    if (isStatic)
        (void)library->RebuildMemberIdentityLists();
    else
        RenameAPIs(library, apis, newIdentity.FileName(), action, staysInClass);
}
