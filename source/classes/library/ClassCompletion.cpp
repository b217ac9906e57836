// Completes a class's library after loading: finds its parent and loads its private data.
#include "classes/api/MemberItems.h"
#include "classes/library/PendingClasses.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "linker/saved/SaveInfo.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "text/streams/Endianizer.h"
#include "text/streams/InputBuf.h"
#include "types/core/variants/JQDataReader.h"

// Holds the libraries between Gestation::Begin and End. CheckProtectedAccess goes through it to
// find children that aren't linked to their parent yet.
std::set<UDClassLibrary*>& UDClassLibrary::GestationSet()
{
    static std::set<UDClassLibrary*> libraries;
    return libraries;
}

UDClassLibrary::UDClassLibrary(const LinkIdentity& identity, uint32_t fileVersion, bool listed)
    : JQLibrary(identity, fileVersion, listed, false)
{
}

JQLibrary* NewUDClassLibrary(const LinkIdentity& identity, uint32_t version, bool listed, MgErr*) { return new UDClassLibrary(identity, version, listed); }

// Both lists hold plain pointers, so the library must leave them before it is gone.
UDClassLibrary::~UDClassLibrary()
{
    UDClassAtomicLoader::ForgetPending(this);
    GestationSet().erase(this);
}

LinkRef* UDClassLibrary::FirstRefOfType(QuadChar type) const
{
    LinkRefIterator refs(const_cast<UDClassLibrary*>(this)->GetRefs(), type);
    return refs.More() ? refs.Current() : nullptr;
}

// The first link wins. A second one is ignored until UnlinkMyRef finds that the first has gone.
void UDClassLibrary::InheritsBy(UDClassLibInheritsLinkRef* ref) { m_inheritsRef = m_inheritsRef ? m_inheritsRef : ref; }

void UDClassLibrary::UnlinkMyRef(LinkRef* ref)
{
    // Must come before the search below, which could otherwise find the link that is being
    // removed.
    JQLibrary::UnlinkMyRef(ref);
    if (ref == m_inheritsRef)
        m_inheritsRef = static_cast<UDClassLibInheritsLinkRef*>(FirstRefOfType(UDClassLibInheritsLinkRef::kType));
}

UDClassLibToPrivDataCtlLinkRef* UDClassLibrary::GetPrivDataCtlRef() const
{
    return static_cast<UDClassLibToPrivDataCtlLinkRef*>(FirstRefOfType(UDClassLibToPrivDataCtlLinkRef::kType));
}

// Null if there is no inherits link, which is also the case for a class that derives directly from
// UltimateBaseClass.
UDClassLibrary* UDClassLibrary::GetParentClassLibrary() const
{
    const UDClassLibInheritsLinkRef* const toParent = GetInheritsRef();
    return toParent ? toParent->GetParentLibrary() : nullptr;
}

std::vector<UDClassLibrary*> UDClassLibrary::All()
{
    std::vector<UDClassLibrary*> libraries;
    for (LinkObjIterator objects(kType); objects.More(); objects.Next())
        libraries.push_back(static_cast<UDClassLibrary*>(objects.Current()));
    return libraries;
}

// Returns direct children only; callers that need all descendants recurse. Links without a
// referring object are skipped.
std::vector<UDClassLibrary*> UDClassLibrary::ChildLibraries()
{
    std::vector<UDClassLibrary*> children;
    for (LinkRefIterator refs(GetRefdBy(), UDClassLibInheritsLinkRef::kType); refs.More(); refs.Next())
        if (refs.Current()->GetRefer())
            children.push_back(static_cast<UDClassLibrary*>(refs.Current()->GetRefer()));
    return children;
}

// -- The parent

MgErr UDClassLibrary::ReadParentIdentity(LinkIdentity* parent) const
{
    MemInputBuf input(m_parentLinkInfo.data(), m_parentLinkInfo.size());
    JQDataReader reader(&input, FileVersion(), Identity().GetContext(), GetNonSwappingEndianizer(), 0);
    MgErr err = kNoErr;
    *parent = LinkIdentity::LinkIdentityUnflatten(&err, &reader, &Identity(), Identity().GetContext());
    if (err)
        return err;
    // Classes of a packed library refer to each other by the names that they had before they were packed.
    PathRef path(parent->GetRawPath());
    // The repair works on a copy. Only if each step succeeds and the result lies in a packed
    // library does `parent` get the new name; its path stays as it was read. A failed step isn't
    // an error, and the identity from the file is used.
    LinkIdentity packed = *parent;
    if (!ResolveRelativeLinkPath(&path, Identity().GetPath(), true) && !packed.SetPathOrEmpty(&path) && !JQLibpFixIdentityName(&packed) &&
        packed.IsInPackedLibrary())
        return parent->SetName(packed.GetName());
    return kNoErr;
}

// While the library is looking for its parent, this gives it the access rights of a child already.
class UDClassLibrary::Gestation {
public:
    explicit Gestation(UDClassLibrary* library) : m_library(library) {}
    // Also covers early returns and exceptions in CompleteMembers. A second End after the explicit
    // one does no harm, since it erases an entry that is already gone.
    ~Gestation() { End(); }
    Gestation(const Gestation&) = delete;
    Gestation& operator=(const Gestation&) = delete;

    void Begin(const LinkIdentity& parent)
    {
        GestationSet().insert(m_library);
        m_library->m_gestationParent = parent;
    }
    void End()
    {
        GestationSet().erase(m_library);
        m_library->m_gestationParent = LinkIdentity();
    }

private:
    UDClassLibrary* const m_library;
};

MgErr UDClassLibrary::CreateInheritsRef(const LinkIdentity& parent, LoadState* load)
{
    auto* const ref = new UDClassLibInheritsLinkRef(parent, this);
    // Completing the link can delete it. The watcher shows whether it still exists before it is
    // used to load the parent.
    const LinkRefWatcher watcher(ref);
    const MgErr err = LinkRef::CompleteCreation(ref, load, false);
    return err || !watcher.Get() ? err : ref->PossiblyLoadRefeeIfReferComplete(load);
}

// Needs the attributes to be loaded: empty link info means that the class derives from
// UltimateBaseClass. After a cancelled load no parent is set here, and ClassCreation makes no
// class for a library without a parent class.
MgErr UDClassLibrary::FindParent(const LinkIdentity& parent, LoadState* load)
{
    if (load && load->cancelled)
        return kNoErr;
    if (!m_parentLinkInfo.empty())
        return CreateInheritsRef(parent, load);
    m_parentClass = UltimateBaseClass();
    return kNoErr;
}

// -- Completion

MgErr UDClassLibrary::CompleteMembers(LoadState* load)
{
    // Runs the steps in a fixed order: the parent's identity, the base completion, the private
    // data, the parent and at last the APIs. Gestation spans the middle steps because units loaded
    // there may already use protected members of the parent.
    Gestation gestation(this);
    LinkIdentity parent;
    if (!m_parentLinkInfo.empty()) {
        if (const MgErr err = ReadParentIdentity(&parent))
            return err;
        gestation.Begin(parent);
    }
    MgErr err = JQLibrary::CompleteCreationHead(load);
    if (LinkRef* const toControl = err ? nullptr : GetPrivDataCtlRef())
        err = toControl->LoadRefee(load);  // loaded before all other parts of the class
    if (!err)
        err = FindParent(parent, load);
    // FindParent has created the inherits link by now, so ChildLibraries finds this library
    // without the gestation entry.
    gestation.End();
    return err ? err : m_apis.RefreshClassAPIs(load);
}

MgErr UDClassLibrary::CompleteCreationHead(OrNull<LoadState*> load)
{
    const LibraryHold hold(this);
    UDClassAtomicLoader loading;
    if (HasClassFlags(kClassWasCopied)) {
        SetVersion({1, 0, 0, 0});
        SetGenealogy("");
    }
    const MgErr err = CodeOf([&] { return CompleteMembers(load); });
    // Must precede the test below, where this library's own loader would otherwise still count as
    // in progress and UDClassPatchAll would be skipped.
    loading.Finish();
    // Classes are created at the end of the outermost load, for all libraries that were loaded with it.
    return err || UDClassAtomicLoader::InProgress() ? err : ClassCreation::UDClassPatchAll(load);
}

// Members that arrived with the rest of the load may lack APIs and be missing from the identity
// lists, so both are brought up to date. If the base class returns 0, nothing is rebuilt.
int32_t UDClassLibrary::FinishPartialLoad(LoadState* load)
{
    if (!JQLibrary::FinishPartialLoad(load))
        return 0;
    (void)m_apis.RefreshClassAPIs(load);  // there is no caller to report errors to
    (void)RebuildMemberIdentityLists();
    return 1;
}

// -- Members

MgErr UDClassLibrary::RebuildMemberIdentityLists()
{
    const MgErr err = CodeOf([&] {
        // The lists are refilled from the links, so old entries must go first or a second call
        // would double them.
        for (std::vector<LinkIdentity>& list : m_members)
            list.clear();
        for (LinkRefIterator refs(GetRefs(), UDClassLibToKQLinkRef::kType); refs.More(); refs.Next()) {
            const LinkRef& ref = *refs.Current();
            if (ref.Is(UDClassLibToMemberKQLinkRef::kType)) {
                const MemberKQItem* const member = static_cast<const UDClassLibToMemberKQLinkRef&>(ref).GetMember();
                // A link without a member item counts as dynamic.
                m_members[member && member->IsStaticMethod() ? kStaticMembers : kDynamicMembers].push_back(ref.Identity());
            } else if (!ref.Is(UDClassLibToPrivDataCtlLinkRef::kType)) {
                DBG_REPORT(kDWarn, "Unhandled linkref type: from UDClass library to something else. type=" << uint32_t(ref.GetType()));
            }
        }
    });
    // Without a class only the lists are rebuilt. With one, it takes over the new lists at once.
    return err || !m_class ? err : m_class->FillMemberKQLists();
}
