// Classes are made when no load is under way, each after those that its data contains.
#include "classes/api/MemberLinkRefs.h"
#include "classes/data/ClassMutation.h"
#include "classes/library/ClassOrder.h"
#include "classes/library/PendingClasses.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "headless/interfaces/IRTProtocol.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LoadState.h"
#include "loading/LoadSteps.h"

void UDClassLibrary::RecheckMemberUnits()
{
    for (const LinkRefWatcher& ref : WatchRefs(GetRefdBy(), KQToLibRef::kType)) {
        Gexon* const unit = ref.Get() && ref.Get()->GetRefer() ? GetKQFromLinkObj(ref.Get()->GetRefer()) : nullptr;
        if (unit && !(unit->m_flags5 & kKQLoadingRefs) && !(unit->m_persistFlags2 & kKQClassPrivateData))
            RecheckKQBaseRefs(unit, false);
    }
    for (UDClassLibrary* const child : ChildLibraries())
        if (!child->HasClassFlags(kClassCollected))
            child->RecheckMemberUnits();
}

MgErr UDClassLibrary::LoadMemberRefees(LoadState* load)
{
    const ScopedLoadState scope(Identity(), LoadStateFlags::kNone, true, 0, load ? load : gLoadState);
    if (m_isCreationPending)
        return kNoErr;
    IRTProtocol& host = Component<IRTProtocol>::Get();
    const bool isDownloading = host.HasDownloadSession(Identity().GetContext());
    for (const LinkRefWatcher& ref : WatchRefs(GetRefs(), kLinkBaseType))
        if (ref.Get() && (!isDownloading || host.DownLoadableLinkObj_ShouldDownload(ref.Get()->Identity())))
            if (const MgErr err = ref.Get()->LoadRefee(scope.Get()))
                return err;
    return RefreshClassAPIs(scope.Get());
}

// -- One class

bool UDClassLibrary::IsClassCreationBlocked() const
{
    return UDClassAtomicLoader::InProgress() || m_isCreationPending || !m_privateDataUnit || !m_parentClass || m_class;
}

// The caller gets a reference to the class.
MgErr UDClassLibrary::MakeClass(OMUDClass** made)
{
    OMUDClass* existing = nullptr;
    (void)FindClassByIdentity(Identity(), &existing);  // it always succeeds
    const AutoRelease<OMUDClass> held(existing);
    if (!existing || !existing->GetIdentity().GetName().Equals(Identity().GetName()))  // that one only was called so
        return RegisterLibraryClass(this, made);
    if (!existing->IsPlaceholder())
        DBG_REPORT(kDAbort, "Should never have already existing class when patching the thing that is loading the class");
    return ReplaceLoadedClass(existing, Identity(), m_parentClass, m_privateDataUnit, made);
}

MgErr UDClassLibrary::AdoptClass(OMUDClass* cls, bool fromPatchAll, LoadState* load)
{
    SetClass(cls);
    if (cls->IsPlaceholder())
        return kNoErr;
    for (UDClassLibrary* const child : ChildLibraries())
        if (!child->m_class)
            child->m_parentClass = cls;
    if (UDClassLibToPrivDataCtlLinkRef* const toControl = GetPrivDataCtlRef())
        (void)RemoveMemberAPIs(toControl, true);
    const MgErr err = RefreshClassAPIs(load);
    if (err || fromPatchAll || HasClassFlags(kClassCollected))
        return err;
    ClearClassFlags(kClassNotPatched | kClassNotAvailable);
    return UDClassPatchAll(load);
}

MgErr UDClassLibrary::PatchClass(bool fromPatchAll, LoadState* load)
{
    if (IsClassCreationBlocked())
        return kNoErr;
    if (HasClassFlags(kClassNeedsRetest)) {
        ClearClassFlags(kClassNeedsRetest);
        if (const MgErr err = TestIfSelfChangedGoodBadState())
            return err;
    }
    OMUDClass* made = nullptr;
    MgErr err = MakeClass(&made);
    const AutoRelease<OMUDClass> held(made);
    if (!err && made)
        err = AdoptClass(made, fromPatchAll, load);
    if (!err && m_gUpdateNamePreflightInProgress && m_class)
        err = EnsureCurrentMutationHistory(m_class);
    if (m_privateDataUnit)
        m_privateDataUnit->m_flags6 &= ~kKQClassOutdated;
    return err;
}

MgErr UDClassLibrary::ChangeParentClass(OMUDClass* newParent, Gexon* control)
{
    m_privateDataUnit = control;
    OMUDClass* const oldParent = m_parentClass;
    if (newParent == oldParent) {
        UpdateAllDataDefinitionDependencies();
        const ScopedLoadState load(Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
        return PatchClass(false, load.Get());
    }
    const AutoCloseOperation closing;
    UDClassAtomicLoader changing;
    if (LinkRef* const toParent = oldParent == UltimateBaseClass() ? nullptr : GetInheritsRef())
        (void)toParent->RemoveRecurse();
    if (newParent == UltimateBaseClass()) {
        m_parentClass = newParent;
        UpdateAllDataDefinitionDependencies();
        changing.Finish();
        const ScopedLoadState load(Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
        const MgErr err = PatchClass(false, load.Get());
        return err ? err : TestIfSelfChangedGoodBadState();
    }
    if (!newParent || !newParent->GetLibrary())
        return kArgErr;
    return CodeOf([&] {
        const LinkIdentity parent = LinkIdentity::LinkIdentityInContext(newParent->GetLibrary()->Identity(), Identity().GetContext());
        const ScopedLoadState load(parent, LoadStateFlags::kNone, true, 0, gLoadState);
        const MgErr err = CreateInheritsRef(parent, load.Get());
        UpdateAllDataDefinitionDependencies();
        changing.Finish();
        return err ? err : UDClassPatchAll(load.Get());
    });
}

// -- All that wait

ClassesInOrder::ClassesInOrder(const std::vector<UDClassLibrary*>& libraries)
{
    std::vector<UDClassLibrary*> sorted = libraries;
    std::stable_sort(sorted.begin(), sorted.end(), [](const UDClassLibrary* a, const UDClassLibrary* b) { return a->NumDependentClasses() < b->NumDependentClasses(); });
    for (UDClassLibrary* const library : sorted)
        m_libraries.emplace_back(library);
}

// Without their classes, and, behind them, those whose classes may have lost something to a close.
static void CollectLibraries(std::vector<UDClassLibrary*>* fresh, std::vector<UDClassLibrary*>* changed, MgErr* first)
{
    for (const LinkObjWatcher& object : WatchLinkObjs(UDClassLibrary::kType)) {
        auto* const library = static_cast<UDClassLibrary*>(object.Get());
        if (library && library->GetClass()) {
            if (library->HasFlags(kObjRemoveTested))
                changed->push_back(library);
        } else if (library && !library->HasClassFlags(kClassCollected)) {
            library->ClearClassFlags(kClassNeedsRetest);
            const MgErr err = library->TestIfSelfChangedGoodBadState();
            *first = *first ? *first : err;
            fresh->push_back(library);
            library->SetClassFlags(kClassCollected);
        }
    }
}

static MgErr PatchCollected(LoadState* load, bool isOutermost)
{
    MgErr first = kNoErr;
    const auto note = [&first](MgErr err) { first = first ? first : err; };
    std::vector<UDClassLibrary*> fresh, changed;
    CollectLibraries(&fresh, &changed, &first);
    const ClassesInOrder newOnes(fresh);
    fresh.insert(fresh.end(), changed.begin(), changed.end());
    const ClassesInOrder all(fresh);
    newOnes.ForEach([&](UDClassLibrary* library) {
        library->RecheckMemberUnits();
        note(library->PatchClass(true, load));
    });
    all.ForEach([&](UDClassLibrary* library) { note(library->LoadMemberRefees(load)); });
    all.ForEach([&](UDClassLibrary* library) { UDClassAtomicLoader::AddPending(library); });
    if (isOutermost)
        for (UDClassLibrary* const library : UDClassAtomicLoader::Pending())
            library->ClearClassFlags(kClassCollected);
    return first;
}

MgErr UDClassLibrary::UDClassPatchAll(LoadState* load)
{
    static bool isPatching = false;
    if (UDClassAtomicLoader::InProgress())
        return kNoErr;
    const bool wasPatching = std::exchange(isPatching, true);
    MgErr err = kNoErr;
    {
        const RegisterLoadInProgress registration(load);
        UpdateAllDataDefinitionDependencies();
        err = CodeOf([&] { return PatchCollected(load, !wasPatching); });
        for (UDClassLibrary* const library : All())
            library->UpdateClassHoldingInflationCounts();
    }
    isPatching = wasPatching;
    return err;
}
