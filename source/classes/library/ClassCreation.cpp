/*
 * Turns loaded class libraries into classes. UDClassPatchAll collects the libraries without a
 * class, sorts them by dependencies and depth, creates their classes through PatchClass and then
 * loads what their members refer to. It does nothing while a UDClassAtomicLoader is in progress,
 * so loaders and parent changes must finish before they call it. PatchClass makes or replaces the
 * class, and AdoptClass hands it to the library and its children. Runs can nest: kClassCollected
 * marks libraries that a run has already taken, and the outermost run clears it.
 */
#include "classes/library/ClassCreation.h"
#include "classes/api/MemberLinkRefs.h"
#include "classes/data/ClassMutation.h"
#include "classes/library/ClassOrder.h"
#include "classes/library/PendingClasses.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "components/IRTProtocol.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LoadState.h"
#include "units/graph/BadRefs.h"

void ClassCreation::RecheckMemberUnits()
{
    // Rechecking a unit can remove links, so they are watched and tested for null before use.
    for (const LinkRefWatcher& ref : WatchRefs(m_library->GetRefdBy(), KQToLibRef::kType)) {
        Gexon* const unit = ref.Get() && ref.Get()->GetRefer() ? GetKQFromLinkObj(ref.Get()->GetRefer()) : nullptr;
        // Units that are still loading their links are left out, and so is the private data
        // control.
        if (unit && !(unit->m_flags5 & kKQLoadingRefs) && !(unit->m_persistFlags2 & kKQClassPrivateData))
            RecheckKQBaseRefs(unit, false);
    }
    // Collected children are skipped because PatchCollected rechecks each of them in its own turn.
    for (UDClassLibrary* const child : m_library->ChildLibraries())
        if (!child->HasClassFlags(kClassCollected))
            child->Creation().RecheckMemberUnits();
}

// Loads what the library links to and then refreshes the APIs, which need the loaded members.
// During a download session only the objects that the host wants to download are loaded. The first
// error other than kKQKindErr ends the loop before the refresh.
MgErr ClassCreation::LoadMemberRefees(OrNull<LoadState*> load)
{
    const ScopedLoadState scope(m_library->Identity(), LoadStateFlags::kNone, true, 0, load ? load : gLoadState);
    if (m_isPending)
        return kNoErr;
    IRTProtocol& host = Component<IRTProtocol>::Get();
    const bool isDownloading = host.HasDownloadSession(m_library->Identity().GetContext());
    for (const LinkRefWatcher& ref : WatchRefs(m_library->GetRefs(), kLinkBaseType))
        if (ref.Get() && (!isDownloading || host.DownLoadableLinkObj_ShouldDownload(ref.Get()->Identity())))
            // A polymorphic member never loads, so this error is ignored.
            if (const MgErr err = ref.Get()->LoadRefee(scope.Get()); err && err != kKQKindErr)
                return err;
    return m_library->APIs().RefreshClassAPIs(scope.Get());
}

// -- One class

bool ClassCreation::IsClassCreationBlocked() const
{
    // A class needs its private data control and its parent's class, and is made only once.
    // PatchClass returns kNoErr when blocked, so success doesn't prove that a class exists.
    return UDClassAtomicLoader::InProgress() || m_isPending || !m_library->GetPrivDataCtlUnit() || !m_library->GetParentClass() || m_library->GetClass();
}

// Creates the class. The caller gets a reference to it.
MgErr ClassCreation::MakeClass(OMUDClass** made)
{
    OMUDClass* existing = nullptr;
    (void)FindClassByIdentity(m_library->Identity(), &existing);  // always returns kNoErr
    const AutoRelease<OMUDClass> held(existing);
    // A class that was renamed is also found by its former name, which doesn't count here.
    if (!existing || !existing->GetIdentity().GetName().Equals(m_library->Identity().GetName()))
        return RegisterLibraryClass(m_library, made);
    if (!existing->IsPlaceholder())
        DBG_REPORT(kDAbort, "Should never have already existing class when patching the thing that is loading the class");
    // Only a placeholder is expected here. It is replaced under the same identity, now with the
    // real parent class and private data.
    return ReplaceLoadedClass(existing, m_library->Identity(), m_library->GetParentClass(), m_library->GetPrivDataCtlUnit(), made);
}

MgErr ClassCreation::AdoptClass(OMUDClass* cls, bool fromPatchAll, OrNull<LoadState*> load)
{
    m_library->SetClass(cls);
    // A placeholder is stored in the library but isn't given to the children, and no APIs are made
    // for it.
    if (cls->IsPlaceholder())
        return kNoErr;
    // This is what unblocks the children: IsClassCreationBlocked holds them back until they have a
    // parent class. Children that already have a class keep their parent.
    for (UDClassLibrary* const child : m_library->ChildLibraries())
        if (!child->GetClass())
            child->SetParentClass(cls);
    // The APIs of the private data control are removed so that the refresh below makes them anew
    // for this class. The units that use them are marked first.
    if (UDClassLibToPrivDataCtlLinkRef* const toControl = m_library->GetPrivDataCtlRef())
        (void)m_library->APIs().RemoveMemberAPIs(toControl, true);
    const MgErr err = m_library->APIs().RefreshClassAPIs(load);
    // During a run of UDClassPatchAll the loop there goes on to the other libraries. Otherwise a
    // new run is started below, which creates the classes of the children that just got their
    // parent.
    if (err || fromPatchAll || m_library->HasClassFlags(kClassCollected))
        return err;
    m_library->ClearClassFlags(kClassNotPatched | kClassNotAvailable);
    return UDClassPatchAll(load);
}

MgErr ClassCreation::PatchClass(bool fromPatchAll, OrNull<LoadState*> load)
{
    if (IsClassCreationBlocked())
        return kNoErr;
    if (m_library->HasClassFlags(kClassNeedsRetest)) {
        // Cleared before the test, so a failed test isn't repeated by the next call.
        m_library->ClearClassFlags(kClassNeedsRetest);
        if (const MgErr err = m_library->TestIfSelfChangedGoodBadState())
            return err;
    }
    OMUDClass* made = nullptr;
    MgErr err = MakeClass(&made);
    // Gives back the caller's reference from MakeClass on every way out.
    const AutoRelease<OMUDClass> held(made);
    if (!err && made)
        err = AdoptClass(made, fromPatchAll, load);
    if (!err && LinkObj::m_gUpdateNamePreflightInProgress && m_library->GetClass())
        err = EnsureCurrentMutationHistory(m_library->GetClass());
    if (Gexon* const control = m_library->GetPrivDataCtlUnit())
        control->m_flags6 &= ~kKQClassOutdated;
    return err;
}

MgErr ClassCreation::ChangeParentClass(OMUDClass* newParent, OrNull<Gexon*> control)
{
    m_library->SetPrivDataCtlUnit(control);
    OMUDClass* const oldParent = m_library->GetParentClass();
    // With the same parent only the control has changed, so the inherits link stays.
    if (newParent == oldParent) {
        ClassDependencies::UpdateAllDataDefinitionDependencies();
        const ScopedLoadState load(m_library->Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
        return PatchClass(false, load.Get());
    }
    const AutoCloseOperation closing;
    // Blocks class creation while the library has no valid parent. It must be finished before
    // PatchClass or UDClassPatchAll, which would otherwise do nothing.
    UDClassAtomicLoader changing;
    // UltimateBaseClass has no library to link to; it is set directly as the parent class, so
    // there is no link to remove.
    if (LinkRef* const toParent = oldParent == UltimateBaseClass() ? nullptr : m_library->GetInheritsRef())
        (void)toParent->RemoveRecurse();
    if (newParent == UltimateBaseClass()) {
        m_library->SetParentClass(newParent);
        ClassDependencies::UpdateAllDataDefinitionDependencies();
        changing.Finish();
        const ScopedLoadState load(m_library->Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
        const MgErr err = PatchClass(false, load.Get());
        return err ? err : m_library->TestIfSelfChangedGoodBadState();
    }
    if (!newParent || !newParent->GetLibrary())
        return kArgErr;
    return CodeOf([&] {
        // The new parent is named in the context of this library, not in that of the class object
        // that was passed.
        const LinkIdentity parent = LinkIdentity::LinkIdentityInContext(newParent->GetLibrary()->Identity(), m_library->Identity().GetContext());
        const ScopedLoadState load(parent, LoadStateFlags::kNone, true, 0, gLoadState);
        const MgErr err = m_library->CreateInheritsRef(parent, load.Get());
        ClassDependencies::UpdateAllDataDefinitionDependencies();
        changing.Finish();
        return err ? err : UDClassPatchAll(load.Get());
    });
}

// -- All libraries that wait for their classes

ClassesInOrder::ClassesInOrder(const std::vector<UDClassLibrary*>& libraries)
{
    std::vector<UDClassLibrary*> sorted = libraries;
    // Sorts by the number of dependent classes first and by the number of ancestors second. With
    // equal first numbers, a base class (0 ancestors) comes before its child (1) and grandchild
    // (2), as a child can't be created without its parent's class. A library with (0, 2) still
    // precedes one with (1, 0). Ties keep their order.
    std::ranges::stable_sort(sorted, {}, [](const UDClassLibrary* library) {
        int32_t ancestors = 0;
        for (const UDClassLibrary* parent = library->GetParentClassLibrary(); parent; parent = parent->GetParentClassLibrary())
            ancestors++;
        return std::pair(library->Dependencies().NumDependentClasses(), ancestors);
    });
    for (UDClassLibrary* const library : sorted)
        m_libraries.emplace_back(library);
}

// Collects in `fresh` the libraries that have no class yet, and in `changed` those whose class may have lost something when other objects
// were closed.
static void CollectLibraries(std::vector<UDClassLibrary*>* fresh, std::vector<UDClassLibrary*>* changed, MgErr* first)
{
    // The tests below can close libraries, so the objects are watched and may turn null.
    for (const LinkObjWatcher& object : WatchLinkObjs(UDClassLibrary::kType)) {
        auto* const library = static_cast<UDClassLibrary*>(object.Get());
        if (library && library->GetClass()) {
            if (library->HasFlags(kObjRemoveTested))
                changed->push_back(library);
        } else if (library && !library->HasClassFlags(kClassCollected)) {
            // The test is made right here, so PatchClass needn't repeat it. If it fails, the error
            // is kept and the library is collected nevertheless.
            library->ClearClassFlags(kClassNeedsRetest);
            const MgErr err = library->TestIfSelfChangedGoodBadState();
            *first = *first ? *first : err;
            fresh->push_back(library);
            library->SetClassFlags(kClassCollected);
        }
    }
}

static MgErr PatchCollected(OrNull<LoadState*> load)
{
    MgErr first = kNoErr;
    // Keeps the first error and goes on, so one bad class doesn't stop the others.
    const auto note = [&first](MgErr err) { first = first ? first : err; };
    std::vector<UDClassLibrary*> fresh, changed;
    CollectLibraries(&fresh, &changed, &first);
    const ClassesInOrder newOnes(fresh);
    // `newOnes` is already built, so the changed libraries join only `all`: they have a class, and
    // just need their links and APIs renewed.
    fresh.insert(fresh.end(), changed.begin(), changed.end());
    const ClassesInOrder all(fresh);
    newOnes.ForEach([&](UDClassLibrary* library) {
        library->Creation().RecheckMemberUnits();
        note(library->Creation().PatchClass(true, load));
    });
    // Starts only after the loop above has tried all new classes, since a member may refer to
    // units that use another class of the same run.
    all.ForEach([&](UDClassLibrary* library) { note(library->Creation().LoadMemberRefees(load)); });
    all.ForEach([&](UDClassLibrary* library) { UDClassAtomicLoader::AddPending(library); });
    return first;
}

MgErr ClassCreation::UDClassPatchAll(OrNull<LoadState*> load)
{
    static bool isPatching = false;
    if (UDClassAtomicLoader::InProgress())
        return kNoErr;
    // Read before the next line sets the flag: the first run sees false and is the outer one,
    // while a run started from within sees true and leaves the marks alone.
    const bool isOuter = !isPatching;
    const Temporarily patching(&isPatching, true);
    const RegisterLoadInProgress registration(load);
    const MgErr err = CodeOf([&] {
        ClassDependencies::UpdateAllDataDefinitionDependencies();
        return PatchCollected(load);
    });
    if (isOuter)  // also after an error: marked libraries would never get their classes
        for (LinkObjIterator objects(UDClassLibrary::kType); objects.More(); objects.Next())
            static_cast<UDClassLibrary*>(objects.Current())->ClearClassFlags(kClassCollected);
    // The counts are updated even if patching failed, but the patching error is the one that is
    // returned.
    const MgErr countErr = CodeOf([] {
        for (UDClassLibrary* const library : UDClassLibrary::All())
            library->UpdateClassHoldingInflationCounts();
    });
    return err ? err : countErr;
}
