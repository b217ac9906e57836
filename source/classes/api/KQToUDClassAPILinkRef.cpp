#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/api/MemberLinkRefs.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClassMgr.h"
#include "components/IEditor.h"
#include "components/IKQLinkerCallbacks.h"
#include "components/IRTProtocol.h"
#include "components/IUDClass.h"
#include "config/KQDocMods.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryWatch.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "types/core/descriptors/TDCompare.h"
#include "units/graph/BadRefs.h"
#include "units/graph/CallCycles.h"
#include "units/KQKinds.h"

KQToUDClassAPILinkRef::KQToUDClassAPILinkRef(const LinkIdentity& api, KQLinkObj* unit, const UDClassAPILinkCache& cache)
    : LinkRefBetween(api, unit), m_cache(cache), m_compiledFor(cache.functionType), m_compiledForVersion(cache.version)
{
    Component<IEditor>::Get().PostBuildKQHierEvt();
}

KQToUDClassAPILinkRef::~KQToUDClassAPILinkRef() { Component<IEditor>::Get().PostBuildKQHierEvt(); }

void KQToUDClassAPILinkRef::MarkCaller()
{
    if (Caller()->m_persistFlags2 & kKQNeverMarked)
        return;
    Caller()->m_persistFlags2 &= ~kKQFitsItsCallees;
    MarkKQLinkChanged(Caller());
}

// -- Updating what is remembered of the API. Values that were never set are filled in without reporting a change.

bool KQToUDClassAPILinkRef::RefreshAPIAccess()
{
    if (!m_refee)
        return false;
    const bool before = m_cache.mayAccess;
    const AccessResult result = JQLibrary::CheckForAccessControllingLibraryRestrictions(m_refer, m_refee);
    if (result <= kDeniedWrongFriendGUID)  // higher results mean that access couldn't be checked
        m_cache.mayAccess = result == kMayUse;
    return m_cache.mayAccess != before;
}

static bool TypesDiffer(const TDR& a, const TDR& b)
{
    return !a || !b ? bool(a) != bool(b) : a.CmpTD(b, kCmpNoTypedefs | kCmpClassesOnly | kCmpLabels) != 0;
}

bool KQToUDClassAPILinkRef::FitsTerminals() const
{
    return !m_compiledFor || !m_refee->GetKQ() || !TypesDiffer(m_compiledFor, m_cache.functionType);
}

// Returns false if the unit was compiled for another version of the class: its code contains the places of the data, which may have moved.
bool KQToUDClassAPILinkRef::FitsData() const
{
    return m_refee->Usage() != kAPIPrivateData || m_compiledForVersion == UDClassAPILinkCache::kNoVersion ||
           m_compiledForVersion == m_refee->GetClassLibrary()->Version();
}

bool KQToUDClassAPILinkRef::Fits() const
{
    return Caller()->m_persistFlags2 & kKQNeverMarked || (m_cache.mayAccess && !m_isForbidden && FitsTerminals() && FitsData());
}

void KQToUDClassAPILinkRef::TellCaller()
{
    if (PatchStatusBad() != bool(Caller()->m_persistFlags1 & kKQBadSubKQLink))
        RecheckKQBaseRefs(Caller(), false);
}

template <class Value> static bool Replace(Value* cached, const Value& now, bool wasSet, bool differs)
{
    if (differs)
        *cached = now;
    return differs && wasSet;
}

bool KQToUDClassAPILinkRef::RefreshAPIDescription()
{
    Gexon* const unit = m_refee ? m_refee->GetKQ() : nullptr;
    if (!unit)
        return false;
    const LibVersion version = m_refee->GetClassLibrary()->Version();
    const TDR type = unit->GetCPTM().IsFunction() ? TDR(unit->GetCPTM()) : TDR();
    const bool isInternal = APIIdentsHaveSameOwner(m_refer->Identity(), Identity());
    const auto state = isInternal ? UDClassAPILinkCache::kLinkIsInternal : UDClassAPILinkCache::kLinkIsExternal;

    const bool wasInternal = m_cache.linkState == UDClassAPILinkCache::kLinkIsInternal;
    bool changed = Replace(&m_cache.version, version, m_cache.version != UDClassAPILinkCache::kNoVersion, m_cache.version != version);
    changed |= Replace(&m_cache.functionType, type, bool(m_cache.functionType), TypesDiffer(m_cache.functionType, type));
    changed |= Replace(&m_cache.linkState, state, m_cache.linkState != UDClassAPILinkCache::kLinkNeverWasSet, wasInternal != isInternal);
    return changed;
}

bool KQToUDClassAPILinkRef::RefreshAPICache()
{
    const bool accessChanged = RefreshAPIAccess();
    return RefreshAPIDescription() || accessChanged;
}

// Returns the unit that is called, or null. A member that overrides the entry point may call the unit that it overrides, so that doesn't
// count.
LinkObj* KQToUDClassAPILinkRef::CalledUnit() const
{
    Gexon* const unit = m_refee ? m_refee->GetKQ() : nullptr;
    return unit && unit->m_linkObj && !GetEldestAPI(m_refee)->IsOverriddenBy(m_refer) ? unit->m_linkObj : nullptr;
}

void KQToUDClassAPILinkRef::CheckAPICallRecursion()
{
    if (LinkObj* const unit = CalledUnit())
        // Marks the units in a cycle.
        (void)Component<IKQLinkerCallbacks>::Get().DetectIllegalRecursiveCycles(Caller(), unit, kPropAll, nullptr);
}

bool KQToUDClassAPILinkRef::ClosesIllegalCircle() const
{
    LinkObj* const unit = CalledUnit();
    return unit && Component<IKQLinkerCallbacks>::Get().ThisCallCreatesIllegalRecursion(Caller(), unit);
}

MgErr KQToUDClassAPILinkRef::RefeeChanged()
{
    const MgErr err = LinkRefBetween::RefeeChanged();
    (void)RefreshAPIDescription();
    CheckAPICallRecursion();
    TellCaller();
    return err;
}

MgErr KQToUDClassAPILinkRef::RefeeAccessScopeChanged()
{
    const MgErr err = LinkRefBetween::RefeeAccessScopeChanged();
    if (RefreshAPIAccess())
        TellCaller();
    return err;
}

// -- Loading and binding. If a unit calls a class, the members of the class and of its children have to be loaded, since the call may be
// dispatched to any of them.

MgErr KQToUDClassAPILinkRef::LoadRefeeInternal(LoadState* load)
{
    MgErr err = kNoErr;
    const LinkRefWatcher self(this);
    (void)LoadAPILinkObj(&err, Identity(), load);
    if (!err && self.Get() && m_refee)
        (void)RefreshAPICache();
    return err;
}

namespace {

// Marks a library while its references are loaded. The mark is removed after exceptions, too: otherwise the references could never be
// loaded again.
struct RefeesLoad {
    explicit RefeesLoad(UDClassLibrary* itsLibrary) : library(itsLibrary) { itsLibrary->SetClassFlags(kClassLoadsRefees); }
    ~RefeesLoad()
    {
        if (library.Get())
            static_cast<UDClassLibrary*>(library.Get())->ClearClassFlags(kClassLoadsRefees);
    }
    RefeesLoad(const RefeesLoad&) = delete;
    LinkObjWatcher library;
};

}  // namespace

// Tells whether the reference may load what it names. While a host's download is loaded, that has to be on its list.
static bool MayLoad(const LinkRef& ref)
{
    IRTProtocol& host = Component<IRTProtocol>::Get();
    return !host.HasDownloadSession(ref.Identity().GetContext()) || host.DownLoadableLinkObj_ShouldDownload(ref.GetRealLinkObjIdentity());
}

static void LoadRefees(UDClassLibrary* library)
{
    const RefeesLoad loading(library);
    const MemoryWatch memory;
    ScopedLoadState load(library->Identity(), LoadStateFlags::kNone, true, 0, gLoadState);
    for (const LinkRefWatcher& ref : WatchRefs(library->GetRefs()))
        if (ref.Get() && MayLoad(*ref.Get()))
            (void)ref.Get()->LoadRefee(load.Get());  // a missing reference makes its class bad
    if (loading.library.Get())
        LoadClassesInData(library, load.Get());
    if (loading.library.Get() && !memory.WasShort())
        library->ClearClassFlags(kClassDodgedRemoval);
}

// Members of a class, or classes that its data contain, may have been unloaded while it remained itself, because there was data of it. Loads
// them again, also those of its ancestors.
static void LoadRefeesAgain(OrNull<UDClassLibrary*> library)
{
    const LinkObjWatcher self(library);
    if (library)
        LoadRefeesAgain(library->GetParentClassLibrary());
    if (self.Get() && library->HasClassFlags(kClassDodgedRemoval) && !library->HasClassFlags(kClassNotAvailable | kClassLoadsRefees))
        LoadRefees(library);
}

void LoadClassesInData(UDClassLibrary* library, LoadState* load)
{
    const LinkRef* const toControl = library->GetPrivDataCtlRef();
    if (!toControl || !toControl->GetRefee())
        return;
    const LinkObjWatcher self(library);
    bool wasMissing = false;
    for (const LinkRefWatcher& ref : WatchRefs(toControl->GetRefee()->GetRefs(), KQToUDClassAPILinkRef::kType))
        if (ref.Get() && ref.Get()->GetRefee()) {
            LoadRefeesAgain(static_cast<UDClassAPILinkObj*>(ref.Get()->GetRefee())->GetClassLibrary());
        } else if (ref.Get() && MayLoad(*ref.Get())) {
            wasMissing = true;
            ref.Get()->ClearFlags(kRefLoadTried);  // its file may be there by now
            (void)ref.Get()->LoadRefee(load);
        }
    if (wasMissing && self.Get())
        (void)library->TestIfSelfChangedGoodBadState();
}

static void LoadClassLibraryRefees(UDClassLibrary* library, bool isInternal)
{
    if (!library->HasClassFlags(kClassNotAvailable | kClassLoadsRefees) && (!isInternal || library->HasClassFlags(kClassDodgedRemoval)))
        LoadRefees(library);
    for (UDClassLibrary* const child : library->ChildLibraries())
        LoadClassLibraryRefees(child, isInternal);
}

void KQToUDClassAPILinkRef::Bind(bool cacheChanged)
{
    const LinkRefWatcher self(this);
    LoadRefeesAgain(m_refee->GetClassLibrary());
    if (self.Get() && m_refee && m_refee->Usage() != kAPIPrivateData)
        LoadClassLibraryRefees(m_refee->GetClassLibrary(), m_cache.linkState == UDClassAPILinkCache::kLinkIsInternal);
    if (!self.Get() || !m_refee)
        return;
    (void)CheckLinkErrs(nullptr);
    CheckAPICallRecursion();
    if (cacheChanged)
        MarkCaller();
}

// Returns the class whose private data the unit describes, or null.
static LinkObj* ClassWithData(const Gexon* unit) { return unit->IsControlKQ() ? static_cast<const ControlKQ*>(unit)->GetOwningClass() : nullptr; }

MgErr KQToUDClassAPILinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    const bool hadChanged = m_refee && m_refee->NeedsRefresh();
    OMUDClass* const left = m_refee && IsBeingRemoved() ? m_refee->GetClassLibrary()->GetClass() : nullptr;
    if (const MgErr err = LinkRefBetween::PatchCore(newRefee))
        return err;
    m_refee = static_cast<UDClassAPILinkObj*>(newRefee);
    Gexon* const caller = Caller();
    const bool cacheChanged = RefreshAPICache();
    if (m_refee)
        Bind(cacheChanged);
    else if (!IsBeingRemoved() && !hadChanged && !ClassWithData(caller))  // a class may remain longer than those that its data contain
        SetFlags(kRefLoadTried);  // it has no target now, and loading has been tried
    if (left)
        LookWhoNeeds(left);  // with this reference gone, the class may no longer be needed
    RecheckKQBaseRefs(caller, true);
    // A class is bad while its data lacks a class that it contains.
    if (LinkObj* const owner = newRefee ? ClassWithData(caller) : nullptr)
        (void)owner->TestIfSelfChangedGoodBadState();
    return kNoErr;
}

// -- Renaming and removing

void KQToUDClassAPILinkRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    if (!newIdentity.GetName().EqualsExact(Identity().GetName()))
        MarkKQLinkChanged(Caller());
    if (action != LinkObj::kRefsFollow)
        Component<IEditor>::Get().KQDocMod(Caller(), dmKQFileSystemChgMask, 0);
    LinkRefBetween::UpdateNameCore(newIdentity, action);
}

MgErr KQToUDClassAPILinkRef::RemoveRecurse()
{
    std::vector<LinkObj*> implied;
    std::vector<LinkObjWatcher> apis;
    (void)CodeOf([&] {  // without memory the APIs remain until they are purged for another reason
        Component<IUDClass>::Get().GetImpliedRefees(m_refer, &implied);
        apis = std::vector<LinkObjWatcher>(implied.begin(), implied.end());
    });
    const MgErr err = LinkRefBetween::RemoveRecurse();
    for (const LinkObjWatcher& api : apis)
        if (api.Get())
            (void)api.Get()->Purge(0, 0);
    return err;
}

// -- References to a class's data

// Returns the topmost ancestor that allows such references only to its own members. If there is none, returns the class itself if it has
// that limit, else null.
static const UDClassLibrary* FindLimitingClass(const UDClassLibrary* library)
{
    const UDClassLibrary* limiting = nullptr;
    for (const UDClassLibrary* above = library->GetParentClassLibrary(); above; above = above->GetParentClassLibrary())
        if (above->HasClassFlags(kClassRefsToChildrenLimited))
            limiting = above;
    return limiting || !library->HasClassFlags(kClassRefsToSelfLimited) ? limiting : library;
}

MgErr DataValueRefKQToUDClassAPILinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    const UDClassLibrary* const limiting = newRefee ? FindLimitingClass(static_cast<UDClassAPILinkObj*>(newRefee)->GetClassLibrary()) : nullptr;
    const bool isForbidden = limiting && !limiting->Identity().IsOwnerOf(m_refer->Identity(), true);
    ForbidData(isForbidden);
    const MgErr err = LinkKind::PatchCore(newRefee);
    if (!err && isForbidden)
        MarkCaller();
    return err;
}
