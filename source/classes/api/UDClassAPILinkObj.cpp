/*
 * Creates, finds and loads the link objects for a class's entry points, and ties them to the class
 * library, the implementing member and the parent's API. FindOrCreateAPILinkObj constructs an API,
 * which registers itself with its library, and then refers it to the nearest member found up the
 * chain of parent classes. LinkAPIToParentAPI places it in the tree as a separate step. Loading
 * goes by way of the library: once the class is in memory, its API is looked up again. CodeOf and
 * OrThrow convert between thrown errors and returned codes.
 */
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/api/MemberLinkRefs.h"
#include "classes/dispatch/DispatchTables.h"
#include "classes/library/UDClassLibrary.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LinkTable.h"

// -- The object

UDClassAPILinkObj::UDClassAPILinkObj(const LinkIdentity& identity, UDClassLibrary* library) : AliasLinkObj(identity), m_library(library)
{
    // The set and the alias list must agree. If the alias is refused, the entry is taken back
    // here, because the destructor doesn't run for a constructor that throws, and the set would
    // keep a dangling pointer.
    m_library->APIs().All().insert(this);
    if (const MgErr err = m_library->InsertAlias(this)) {
        m_library->APIs().All().erase(this);
        OrThrow(err);
    }
    // SetKQ updates the dispatch entry only if the index is known, so the index is looked up
    // before the unit is resolved.
    m_dispatchIndex = FindKnownIndex(this);
    ResolveImplementingUnit(this);
}

// Undoes both registrations through m_library, so the library must outlive its APIs.
UDClassAPILinkObj::~UDClassAPILinkObj()
{
    (void)m_library->RemoveAlias(this);
    m_library->APIs().All().erase(this);
}

LinkObj* UDClassAPILinkObj::GetRealLinkObj() { return m_library; }

LinkObj::ContainingLibraryResult UDClassAPILinkObj::CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                                           OrNull<const LinkIdentity**> identity)
{
    // For the access library, the API counts as lying inside its own class, so the class itself is
    // the answer.
    if (type != kAccessLibrary)
        return AliasLinkObj::CheckContainingLibrary(type, library, identity);
    if (library)
        *library = m_library;
    if (identity)
        *identity = &m_library->Identity();
    return kInLibrary;
}

// Tells a new API which of the objects below its class are bad.
MgErr UDClassAPILinkObj::CompleteCreationTail(OrNull<LoadState*> load)
{
    const MgErr err = ConstructAndTellReferBad(this, m_library, true, nullptr, nullptr);
    return err ? err : AliasLinkObj::CompleteCreationTail(load);
}

static bool IsMemberRef(const LinkRef* ref) { return ref->InheritsFrom(UDClassLibToMemberKQLinkRef::kType); }

UDClassLibToMemberKQLinkRef* UDClassAPILinkObj::GetMemberRef() const
{
    // Searches only the references of this class and not those of its ancestors, which lets
    // TrySetKQ tell a member of its own from an inherited one.
    LinkRef* const ref = FindRefTo(m_library->GetRefs(), APIIdentToKQIdent(Identity()), IsMemberRef);
    return static_cast<UDClassLibToMemberKQLinkRef*>(ref);
}

void UDClassAPILinkObj::SetKQ(OrNull<Gexon*> unit)
{
    // The exchange yields the old unit, so setting the same unit again leaves the dispatch table
    // alone. Without an index there is no entry to update.
    if (std::exchange(m_unit, unit) != unit && m_dispatchIndex != DispatchTable::kNoIndex)
        UpdateDispatchEntry(this);
}

Gexon* UDClassAPILinkObj::TrySetKQ(OrNull<Gexon*> unit)
{
    if (!GetMemberRef())
        SetKQ(unit);
    return m_unit;
}

// -- Leaving

bool UDClassAPILinkObj::Purge(Bool32 direct, int32_t unused) { return m_library->Purge(direct, unused); }

MgErr UDClassAPILinkObj::RemoveRecurse()
{
    if (HasFlags(kObjBeingRemoved))
        return AliasLinkObj::RemoveNoRecurse();
    DBG_REPORT(kDWarnInternal, "Removing APILinkObj recursivly.  Are you sure you want to do this?");
    return AliasLinkObj::RemoveRecurse();
}

// -- Finding

LinkObj* FindAPILinkObj(const LinkIdentity& identity, KindCode typeOrDefault)
{
    return LinkObjFindByName(identity, typeOrDefault ? typeOrDefault : UDClassAPILinkObj::kType);
}

UDClassLibrary* FindClassLibraryLinkObj(const LinkIdentity& identity)
{
    return static_cast<UDClassLibrary*>(FindAPILinkObj(identity, UDClassLibrary::kType));
}

static UDClassAPILinkObj* FindAPI(const LinkIdentity& api) { return static_cast<UDClassAPILinkObj*>(FindAPILinkObj(api)); }

LinkIdentity ClassAPIs::MakeClassAPIIdentity(InvokeUsage usage, const std::string& fileNameOrNone) const
{
    return ClassAPIIdentity(m_library->Identity(), usage, fileNameOrNone);
}

UDClassAPILinkObj* ClassAPIs::FindClassAPI(InvokeUsage usage, const std::string& fileNameOrNone, OrNull<MgErr*> err) const
{
    UDClassAPILinkObj* api = nullptr;
    // Null with kNoErr means that there is no such API, and null with an error that the search
    // failed. FindNearestImplementation relies on the difference: it ends its walk in the first
    // case and throws in the second.
    const MgErr findErr = CodeOf([&] { api = FindAPI(MakeClassAPIIdentity(usage, fileNameOrNone)); });
    if (err)
        *err = findErr;
    return api;
}

// -- Loading

UDClassLibrary* LoadClassLibraryForAPI(const LinkIdentity& api, LoadState* load)
{
    const LinkIdentity udClass = APIIdentToUDClassIdent(api);
    if (udClass.FileName().empty())
        return nullptr;
    if (UDClassLibrary* const known = FindClassLibraryLinkObj(udClass))
        return known;
    MgErr err = kNoErr;
    LinkObj* const loaded = LoadLibraryForRef(&err, udClass, load);
    if (loaded && !loaded->InheritsFrom(UDClassLibrary::kType)) {
        (void)loaded->Purge(0, 1);  // not a class: unloaded unless it has other users
        return nullptr;
    }
    return err ? nullptr : static_cast<UDClassLibrary*>(loaded);
}

static UDClassAPILinkObj* LoadAPI(const LinkIdentity& identity, LoadState* load)
{
    if (UDClassAPILinkObj* const known = FindAPI(identity))
        return known;
    UDClassLibrary* const library = LoadClassLibraryForAPI(identity, load);
    // The search is repeated because loading the class may have made the API. If it is still
    // missing, the class has no such entry point, and the library is offered for purging.
    UDClassAPILinkObj* const api = library ? FindAPI(identity) : nullptr;
    if (library && !api)
        (void)library->Purge(0, 1);
    return api;
}

UDClassAPILinkObj* LoadAPILinkObj(OrNull<MgErr*> err, const LinkIdentity& identity, LoadState* load)
{
    UDClassAPILinkObj* api = nullptr;
    // LoadAPI can return null without an error, for example if the class lacks the entry point.
    // That becomes kNotFoundErr below, so a null result never comes with kNoErr.
    MgErr result = CodeOf([&] { api = LoadAPI(identity, load); });
    if (api)
        (void)api->Resolve(load);  // references that fail to resolve remain pending
    else if (!result)
        result = kNotFoundErr;
    if (err)
        *err = result;
    return api;
}

// -- Making

static UDClassLibToMemberKQLinkRef* FindMemberByFileName(UDClassLibrary* library, const std::string& fileName)
{
    // The bucket is chosen by the file name alone, so it can also hold references of other kinds
    // or from other classes. Kind, referring class and name are therefore all checked.
    for (LinkRef* const ref : gBuckets[LinkIdentityBucketHash(QualifiedName(fileName))].refs)
        if (IsMemberRef(ref) && ref->GetRefer() == library && PathRef::StringsEqual(ref->Identity().FileName(), fileName, kIgnoreCase))
            return static_cast<UDClassLibToMemberKQLinkRef*>(ref);
    return nullptr;
}

// Returns the member that implements the API: that of the class itself, or else that of the nearest ancestor that has one. Returns null if
// there is none.
static UDClassLibToMemberKQLinkRef* FindNearestImplementation(UDClassAPILinkObj* api)
{
    const InvokeUsage usage = api->Usage();
    const std::string member = api->MemberName();
    // Climbs one class per round. If only the grandparent has the member, the first two rounds
    // find nothing and the third returns the grandparent's reference. The walk also ends at a
    // parent without an API for this entry point, so ancestors above such a gap aren't searched.
    for (UDClassAPILinkObj* current = api; current;) {
        if (UDClassLibToMemberKQLinkRef* const ref = FindMemberByFileName(current->GetClassLibrary(), member))
            return ref;
        const UDClassLibrary* const parent = current->GetClassLibrary()->GetParentClassLibrary();
        MgErr err = kNoErr;
        current = parent ? parent->APIs().FindClassAPI(usage, member, &err) : nullptr;
        OrThrow(err);
    }
    return nullptr;
}

template <class Ref> static Ref* FindOrCreateAPIRef(MgErr* err, UDClassAPILinkObj* refer, const LinkIdentity& refee, OrNull<LoadState*> load)
{
    // An existing reference leaves *err untouched, so callers must initialize it.
    if (LinkRef* const found = FindLinkRefInList(refer->GetRefs(), refee, Ref::kType, false))
        return static_cast<Ref*>(found);
    Ref* const ref = new Ref(refee, refer);
    *err = LinkRef::CompleteCreation(ref, load, false);
    return ref;
}

static MgErr ReferToNearestImplementation(UDClassAPILinkObj* api, OrNull<LoadState*> load)
{
    const UDClassLibToMemberKQLinkRef* const member = FindNearestImplementation(api);
    const Gexon* const unit = member ? GetKQFromLinkObj(member->GetRefee()) : nullptr;
    MgErr err = kNoErr;
    // A unit in memory that is marked kKQNotCloneable gets no reference. If the unit isn't in
    // memory, its flag can't be read and the reference is made. Finding no member at all isn't an
    // error.
    if (member && !(unit && unit->m_flags3 & kKQNotCloneable))
        (void)FindOrCreateAPIRef<APIToNearestImplKQLinkRef>(&err, api, member->Identity(), load);
    return err;
}

UDClassAPILinkObj* FindOrCreateAPILinkObj(MgErr* err, const LinkIdentity& identity, UDClassLibrary* library, OrNull<LoadState*> load)
{
    if (UDClassAPILinkObj* const known = FindAPI(identity)) {
        (void)known->Resolve(load);
        return known;
    }
    UDClassAPILinkObj* api = nullptr;
    *err = CodeOf([&] {
        api = new UDClassAPILinkObj(identity, library);
        const MgErr creationErr = LinkObj::CompleteCreation(api, load);
        // An API for private data skips the search for a member.
        return creationErr || api->Usage() == kAPIPrivateData ? creationErr : ReferToNearestImplementation(api, load);
    });
    return api;
}

// -- The tree. At most one parent refers to an API.

MgErr LinkAPIToParentAPI(UDClassAPILinkObj* api, OrNull<LoadState*> load)
{
    const InvokeUsage usage = api->Usage();
    if (IsDataUsage(usage))
        return kNoErr;
    return CodeOf([&] {
        MgErr err = kNoErr;
        const UDClassLibrary* const parent = api->GetClassLibrary()->GetParentClassLibrary();
        UDClassAPILinkObj* const parentAPI = parent ? parent->APIs().FindClassAPI(usage, api->MemberName(), &err) : nullptr;
        OrThrow(err);
        // The new link is made before old ones go, so an API that moves from parent A to parent B
        // is briefly referred to by both. The loop spares only the new link; without a parent API
        // it removes every old one. An error in the lookup above throws first and leaves the tree
        // as it was.
        const LinkRef* const link = parentAPI ? FindOrCreateAPIRef<APIToChildAPILinkRef>(&err, parentAPI, api->Identity(), load) : nullptr;
        for (const LinkRefWatcher& old : WatchRefs(api->GetRefdBy(), APIToChildAPILinkRef::kType))
            if (old.Get() && old.Get() != link)
                (void)old.Get()->RemoveNoRecurse();
        return err;
    });
}

// -- References

MgErr APIToAPILinkRef::LoadRefeeInternal(LoadState* load)
{
    DBG_REPORT(kDWarn, "this function should never be called");
    MgErr err = kNoErr;
    (void)LoadAPILinkObj(&err, Identity(), load);
    return err;
}

MgErr APIToNearestImplKQLinkRef::LoadRefeeInternal(LoadState*)
{
    DBG_REPORT(kDWarn, "this function should never be called");
    return kNotFoundErr;
}

// Callers refer to the API and not to the member, so the API has to pass a change of the member's
// access scope on to them.
MgErr APIToNearestImplKQLinkRef::RefeeAccessScopeChanged()
{
    (void)m_refer->TellRefersMyAccessScopeChanged();
    return kNoErr;
}
