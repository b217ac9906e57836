/*
 * Keeps the links between libraries and their members bound, named and loaded in step with each
 * other. A library's references point down to items and friends, and those of units and nested
 * libraries point up to their container. Binding runs through the PatchCore chain: the base class
 * goes first, and only its success lets a derived class store the refee, recheck units or announce
 * a new access scope. Renames run through UpdateNameCore, which carries a container's new name
 * down to what it contains. The last part rebuilds a unit's upward reference from saved data.
 */
#include "libraries/LibraryRefs.h"
#include "components/IEditor.h"
#include "config/KQDocMods.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "libraries/LibraryDocItems.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "linker/saved/SaveInfo.h"
#include "units/KQHealth.h"
#include "units/RenameUnit.h"

// Appends the file name as the last part, so a library with the parts Outer, Inner and the file X
// give Outer, Inner, X. LibraryByName goes the other way.
QualifiedName NameInLibrary(const QualifiedName& library, const std::string& fileName)
{
    QualifiedName name = library;
    OrThrow(name.InsertPart(fileName, name.GetNumParts()));
    return name;
}

// -- What all references of a library do

LibraryLinkRef::~LibraryLinkRef()
{
    // Friend references are made without an item, so there may be nothing to tell.
    if (m_item)
        m_item->ForgetLinkRef(this);
}

MgErr LibraryLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    // If the base class fails, m_refee must keep its old value, or GetRefee would disagree with
    // the base class.
    const MgErr err = LinkRef::PatchCore(newRefee);
    if (!err)
        m_refee = newRefee;
    return err;
}

bool LibraryLinkRef::IsPackedRefer() const { return GetRefer()->IsJQLibp() || GetRefer()->Identity().IsInPackedLibrary(); }

bool LibraryLinkRef::MayLoadNow() const { return !m_refee && !HasFlags(kRefLoadTried) && !GetRefer()->HasFlags(kObjIncomplete); }

static const JQTarget* TargetOf(OrNull<const JQContext*> context)
{
    // A missing context is reported but tolerated. Callers get null and treat it as a target that
    // makes no demands.
    if (!context)
        DBG_REPORT(kDWarn, "Why no context?");
    return context ? context->GetJQTarget() : nullptr;
}

bool LibraryLinkRef::MembersMayLeaveMemory() const
{
    // The target has no say over a packed library: its members stay. Elsewhere they may leave
    // unless a target forbids it.
    if (IsPackedRefer())
        return false;
    const JQTarget* const target = TargetOf(Identity().GetContext());
    return !target || target->ShouldLibraryAllowMembersToLeaveMemory();
}

MgErr LibraryLinkRef::FollowLibrary(const LinkIdentity& newLibrary)
{
    // Binding is tried first because a bound refee renames itself and the reference with it. Only
    // a reference that is still unbound is renamed by hand below.
    ScopedLoadState load(Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
    (void)LoadRefee(load.Get());  // a refee in memory is bound without further help
    if (GetRefee())
        return kNoErr;
    // NameInLibrary can throw, so CodeOf turns that into the returned error code.
    return CodeOf([&] {
        const QualifiedName name = NameInLibrary(newLibrary.GetName(), Identity().FileName());
        UpdateNameAndResolve(LinkIdentity::LinkIdentityRenamed(Identity(), name), LinkObj::kRefsFollowFlagged);
    });
}

// -- To files

static int32_t MatchTypeAndIdentity(const LinkRef& ref, LinkObj* object)
{
    return object->InheritsFrom(ref.GetRefeeType()) && object->Identity() == ref.Identity() ? LinkRef::kFullMatch : LinkRef::kNoMatch;
}

int32_t LibToFileRef::LinkObjMatch(LinkObj* object, OrNull<LoadState*>) const { return MatchTypeAndIdentity(*this, object); }

// -- To members

void LibToMemberRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    // A bound member whose new name lies outside this library is unbound instead of followed. An
    // unbound reference takes the new name in any case, as there is nothing to let go.
    if (GetRefee() && !GetRefer()->Identity().IsOwnerOf(newIdentity, true))
        (void)ChangeRefee(nullptr);  // the member has left the library
    else
        LibraryLinkRef::UpdateNameCore(newIdentity, action);
}

// -- To units

static bool HasNoPlace(const LinkIdentity& identity) { return identity.HasEmptyPath(); }

static void CheckLibraryOf(OrNull<const LinkObj*> object)
{
    // Null, or an object without a unit in memory, is accepted and ignored, so PatchCore can pass
    // its new refee on unchecked.
    if (Gexon* const unit = object ? GetKQFromLinkObj(object) : nullptr)
        (void)SetOrClearBadKQLibrary(unit, true, nullptr, nullptr);
}

bool LibToAbstractKQRef::DoesBadRefeeCauseBadRefer() const
{
    // The unit's state counts only once the link is complete in both directions. While either
    // reference is being patched the two sides may disagree for a moment, so the answer is false
    // until both have settled.
    const Gexon* const unit = GetRefee() ? GetKQFromLinkObj(GetRefee()) : nullptr;
    if (!unit || !unit->m_library || HasFlags(kRefPatching))
        return false;
    const LinkRef* const back = FindFirstRefOfType(GetRefee()->GetRefs(), nullptr);
    return back && back->GetRefee() == GetRefer() && !back->HasFlags(kRefPatching);
}

int32_t LibToAbstractKQRef::LinkObjMatch(LinkObj* object, OrNull<LoadState*>) const
{
    // GetRefeeType names one general kind, but just these two kinds of object are accepted here.
    const bool isUnit = object->InheritsFrom(kKQLinkObjType) || object->InheritsFrom(kControlKQLinkObjType);
    return isUnit && object->Identity() == Identity() ? kFullMatch : kNoMatch;
}

MgErr LibToAbstractKQRef::PossiblyLoadRefeeIfReferComplete(LoadState* load)
{
    if (!MayLoadNow())
        return kNoErr;
    // A member that has a path and isn't in a packed library is left unloaded here, and the call
    // still succeeds.
    if (HasNoPlace(Identity()) || (Identity().IsInPackedLibrary() && !InheritsFrom(kAnyMemberRef)))
        (void)LoadRefee(load);  // a missing member is an error of the refee, not of this reference
    return kNoErr;
}

MgErr LibToAbstractKQRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    // The unit is checked after binding, since the check needs the finished link. Unbinding passes
    // null, which CheckLibraryOf ignores.
    const MgErr err = LibraryLinkRef::PatchCore(newRefee);
    if (!err)
        CheckLibraryOf(newRefee);
    return err;
}

MgErr LibToAbstractKQRef::LoadRefeeInternal(LoadState* load)
{
    LoadStateFlagsScope scope(load);
    if (Identity().IsInPackedLibrary())
        load->flags.Set(LoadStateFlags::kNoDlgForPolyKQInAppLibs);
    // The hook for derived classes runs only after a successful load, and its error then becomes
    // the result.
    const MgErr err = LoadKQRefee(kKQLinkObjType, load);
    return err ? err : DoPostLoadRefeeInternal();
}

// -- To nested libraries

int32_t LibToSubLibRef::LinkObjMatch(LinkObj* object, OrNull<LoadState*>) const { return MatchTypeAndIdentity(*this, object); }

MgErr LibToSubLibRef::PossiblyLoadRefeeIfReferComplete(LoadState* load)
{
    if (!MayLoadNow())
        return kNoErr;
    const JQContext* const context = Identity().GetContext();
    const JQTarget* const target = TargetOf(context);
    const bool mustStay = target && !target->ShouldLibraryAllowMembersToLeaveMemory();
    // kContextLoadsNoMembers overrides both reasons to load, but not the packed case in the next
    // line. For example, a nested library with a path whose target lets members leave isn't
    // loaded, unless it is in a packed library. Unlike for units, a load error is returned to the
    // caller.
    const bool wanted = context && !(context->StateFlags() & kContextLoadsNoMembers) && (HasNoPlace(Identity()) || mustStay);
    return wanted || Identity().IsInPackedLibrary() ? LoadRefee(load) : kNoErr;
}

MgErr LibToSubLibRef::LoadRefeeInternal(LoadState* load)
{
    MgErr err = kNoErr;
    (void)LoadLibraryForRef(&err, Identity(), load);
    return err;
}

// -- To friends

int32_t LibToFriendRef::LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const
{
    return object->InheritsFrom(GetRefeeType()) ? LibraryLinkRef::LinkObjMatch(object, load) : kNoMatch;
}

MgErr LibToFriendRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    // Gaining and losing a friend both change who may use the community items, so the library's
    // refers are told in either case, except while the library is being removed.
    const MgErr err = LibraryLinkRef::PatchCore(newRefee);
    if (!err && !GetRefer()->HasFlags(kObjBeingRemoved))
        (void)GetRefer()->TellRefersMyAccessScopeChanged();
    return err;
}

// -- To the containing library

int32_t ToContainerRef::LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const
{
    return object->InheritsFrom(kLibraryLinkObjType) ? LinkRef::LinkObjMatch(object, load) : kNoMatch;
}

MgErr ToContainerRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    // Derived classes call this before they pass the change on, so GetRefee already returns the
    // new library when others ask.
    const MgErr err = LinkRef::PatchCore(newRefee);
    if (!err)
        m_refee = newRefee;
    return err;
}

MgErr ToContainerRef::LoadLibrary(LoadState* load, LinkObj** library)
{
    // The output is written even on failure. SubLibToLibRef tests it for null instead of testing
    // the error.
    MgErr err = kNoErr;
    *library = LoadLibraryForRef(&err, Identity(), load);
    return err;
}

// -- To the library that contains a unit

static bool TakesLibraryFromItsName(const Gexon* unit) { return bool(unit->m_persistFlags2 & kKQClassPrivateData); }

template <class Tell> static void ForUnitAndClones(Gexon* unit, Tell tell)
{
    tell(unit);
    // HasClones guards the list, which is dereferenced without another test.
    if (unit->HasClones())
        for (Gexon* const clone : *unit->m_clones)
            tell(clone);
}

MgErr KQToLibRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    if (const MgErr err = ToContainerRef::PatchCore(newRefee))
        return err;
    // The unit may not be in memory yet. If it is, m_library repeats the refee in the unit and its
    // clones, null included, and must be set before the library check that follows.
    if (Gexon* const unit = m_unit->GetKQ()) {
        ForUnitAndClones(unit, [newRefee](Gexon* each) { each->m_library = newRefee; });
        (void)SetOrClearBadKQLibrary(unit, true, nullptr, nullptr);
    }
    if (newRefee)
        (void)m_unit->TellRefersMyAccessScopeChanged();
    return kNoErr;
}

MgErr KQToLibRef::LoadRefeeInternal(LoadState* load)
{
    LinkObj* library = nullptr;
    // Private data of a class reports success without loading anything, so the reference can stay
    // unbound with no error.
    return m_unit->GetKQ() && TakesLibraryFromItsName(m_unit->GetKQ()) ? kNoErr : LoadLibrary(load, &library);
}

MgErr KQToLibRef::RefeeChanged()
{
    // A change in the library can make the unit good or bad, so the unit is tested again.
    CheckLibraryOf(m_unit);
    return kNoErr;
}

// Updates the unit's own callees, too: their access may depend on the library that the unit is in.
MgErr KQToLibRef::RefeeAccessScopeChanged()
{
    (void)m_unit->TellRefersMyAccessScopeChanged();
    // The callbacks may change the list during the loop, so each reference is watched and tested
    // before use. This reference is skipped because calling it would enter this method again
    // without end.
    for (const LinkRefWatcher& ref : WatchRefs(m_unit->GetRefs()))
        if (ref.Get() && ref.Get() != this && ref.Get()->GetRefee())
            (void)ref.Get()->RefeeAccessScopeChanged();
    return kNoErr;
}

void KQToLibRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    Gexon* const unit = m_unit->GetKQ();
    IEditor& editor = Component<IEditor>::Get();
    // A copy is needed, because the unit's identity changes below while its old name, context and
    // path are still in use. If library A becomes B, unit A, X becomes B, X and keeps its path.
    const LinkIdentity old = m_unit->Identity();
    const LinkIdentity renamed = LinkIdentity::LinkIdentityOrEmptyPath(NameInLibrary(newIdentity.GetName(), old.FileName()), old.GetContext(), old.GetPath());
    LinkRef::UpdateNameCore(newIdentity, action);
    if (!unit)
        return;
    // With kRefsFollow the unit takes the new name without being marked as modified.
    const bool isModified = action != LinkObj::kRefsFollow;
    // The unit's own identity may already be right, for instance when it was renamed first. Then
    // only the modification is recorded.
    if (old.CompareFull(renamed) == 0) {
        if (isModified)
            editor.KQDocMod(unit, dmKQFileSystemChgMask, 0);
        return;
    }
    ChangeKQName(unit, renamed, isModified, 0);
    if (isModified)
        editor.KQDocMod(unit, dmKQLibMembershipMask, 0);
    editor.SetTitles(unit);
}

// -- To the library that contains a nested library

MgErr SubLibToLibRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    const MgErr err = ToContainerRef::PatchCore(newRefee);
    // Unbinding ends here too, with kNoErr, so the nested library keeps its name when its
    // container goes away.
    if (err || !newRefee)
        return err;
    UpdateNameAndResolve(newRefee->Identity(), LinkObj::kRefsFollowFlagged);
    (void)GetRefer()->TellRefersMyAccessScopeChanged();
    return kNoErr;
}

MgErr SubLibToLibRef::LoadRefeeInternal(LoadState* load)
{
    LinkObj* library = nullptr;
    const MgErr err = LoadLibrary(load, &library);
    // Without its container the nested library may have turned bad, so it tests itself again.
    if (!library)
        (void)GetRefer()->TestIfSelfChangedGoodBadState();
    return err;
}

void SubLibToLibRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    const LinkIdentity& nested = GetRefer()->Identity();
    const LinkIdentity renamed = LinkIdentity::LinkIdentityRenamed(nested, NameInLibrary(newIdentity.GetName(), nested.FileName()));
    LinkRef::UpdateNameCore(newIdentity, action);
    // An unchanged identity ends the rename here. Otherwise the nested library is renamed as well,
    // and a zero action is replaced so that its refers follow.
    if (!(nested == renamed))
        (void)GetRefer()->UpdateName(renamed, action ? action : LinkObj::kRefsFollowFlagged);
}

// -- Saved with units

// Finds the library by the unit's name. The private data of a class belongs to the class, whatever its file says.
static LinkIdentity LibraryByName(const LinkIdentity& unit)
{
    // Drops the last part, so Outer, Inner, X gives Outer, Inner. The folder of the unit's file
    // serves as the path, or none if the unit has no path.
    QualifiedName name = unit.GetName();
    name.RemovePart(name.GetNumParts() - 1);
    const PathRef folder = unit.GetPath() ? unit.GetPath()->Parent() : PathRef();
    return LinkIdentity::LinkIdentityOrEmptyPath(name, unit.GetContext(), folder.IsValid() ? &folder : nullptr);
}

static MgErr FindLibraryOf(KQLinkObj& unit, const BasicLinkSaveInfo& saved, LinkIdentity* library)
{
    const LinkIdentity& identity = unit.Identity();
    if (unit.GetKQ() && TakesLibraryFromItsName(unit.GetKQ())) {
        *library = LibraryByName(identity);
        return kNoErr;
    }
    // If the unit is P, X in a packed library but its saved library is Q, the names P and Q differ
    // and loading fails.
    if (identity.IsInPackedLibrary() && !saved.name.Equals(LibraryByName(identity).GetName()))
        // The packed library would hold the unit, but the unit wouldn't hold its library, so neither could ever be deleted.
        return kCorruptErr;
    *library = LinkIdentity::LinkIdentityOrEmptyPath(saved.name, identity.GetContext(), &saved.path);
    return kNoErr;
}

static MgErr KQToLibRefUnFlatten(JQDataReader* reader, LinkObj* refer, OrNull<LoadState*> load)
{
    BasicLinkSaveInfo saved(KQToLibRef::kType);
    MgErr err = saved.UnFlatten(reader, refer->Identity());
    // The saved path is relative to the unit's file and must be resolved before FindLibraryOf puts
    // it into an identity.
    if (!err)
        err = ResolveRelativeLinkPath(&saved.path, refer->GetPath(), true);
    if (err)
        return err;
    auto* const unit = static_cast<KQLinkObj*>(refer);
    LinkIdentity library;
    if ((err = FindLibraryOf(*unit, saved, &library)))
        return err;
    // A second reference to the same library is reported and dropped, but loading goes on. Its
    // data has been read by then, so the reader is already past it.
    if (const LinkRef* const there = FindLinkRefInList(refer->GetRefs(), library, KQToLibRef::kType, false)) {
        ReportRedundantLinkRef(refer, there);
        return kNoErr;
    }
    return LinkRef::CompleteCreation(new KQToLibRef(library, unit), load, true);
}

std::span<const LinkRefKind> LibraryLinkRefKinds()
{
    // The table is static because the returned span only points to it.
    static constexpr LinkRefKind kKinds[] = {{KQToLibRef::kType, OnlyFor<kAnyKQLinkObjType, KQToLibRefUnFlatten>}};
    return kKinds;
}
