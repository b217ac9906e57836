/*
 * Builds and completes a library and keeps its references in step with its name. The constructor
 * links a listed library to the one that contains it. CompleteCreationHead then gives postponed
 * data items their link objects and lets the references load what they point to, and
 * FinishPartialLoad later walks down through units and nested libraries. Lookups of members and
 * friends search the library's references by kind, not the folder tree.
 */
#include "libraries/JQLibrary.h"
#include "components/IRTProtocol.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "headless/AppSwitches.h"
#include "libraries/LibraryDataItem.h"
#include "libraries/LibraryDocItems.h"
#include "libraries/project/ItemTypeNames.h"
#include "linker/close/CloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"

// Goes up with each library made and isn't lowered by the destructor, so an equal value at two
// moments means that no library was added between them.
static uint32_t gMadeLibraries = 0;
uint32_t JQLibrary::MadeUntilNow() { return gMadeLibraries; }

JQLibrary::JQLibrary(const LinkIdentity& identity, uint32_t fileVersion, bool listed, bool byItself)
    : DownLoadableLinkObj(identity, listed), m_fileVersion(fileVersion), m_contents(this, "top", gNullJQGuid, true)
{
    gMadeLibraries++;
    // An unlisted library, or one made by itself, keeps an empty m_container.
    if (!byItself && listed)
        LinkToContainer();
}

JQLibrary::~JQLibrary()
{
    if (GetEjqChannel())
        Component<IRTProtocol>::Get().RJQCloseInstrument(this);
}

void JQLibrary::LinkToContainer()
{
    const LinkIdentity& own = Identity();
    // A name with a single part has no container. With two parts, such as Outer then Inner, the
    // part at index 1 is removed and Outer remains, which is looked for in this library's own
    // context.
    if (own.GetName().GetNumParts() < 2)
        return;
    QualifiedName name = own.GetName();
    name.RemovePart(name.GetNumParts() - 1);
    const LinkIdentity container = LinkIdentity::LinkIdentityOrEmptyPath(name, own.GetContext(), nullptr);
    LinkRef* const ref = new SubLibToLibRef(container, this);
    // Watching starts before completion, so ContainerRef already returns the reference while
    // completion runs.
    m_container.Watch(ref);
    (void)LinkRef::CompleteCreation(ref, nullptr, false);  // a missing refee makes the library bad
}

MgErr JQLibrary::RemoveRecurse()
{
    // An unlisted library skips the base class's removal and deletes itself. It must therefore
    // live on the heap, and the caller must not touch it after this call.
    if (!HasFlags(kObjUnlisted))
        return DownLoadableLinkObj::RemoveRecurse();
    delete this;
    return kNoErr;
}

MgErr JQLibrary::RemoveNoRecurse()
{
    if (!HasFlags(kObjUnlisted))
        return DownLoadableLinkObj::RemoveNoRecurse();
    delete this;
    return kNoErr;
}

// -- Names

void JQLibrary::SetLocalName(const std::string& nameOrDefault) { m_localName = nameOrDefault.empty() ? Identity().FileName() : nameOrDefault; }

MgErr JQLibrary::UpdateNameSelf(const LinkIdentity& newIdentity, ReferAction action)
{
    // Must be asked before the base class changes the identity. If A is renamed to B and the local
    // name is "A", a later test would compare "A" with "B" and the local name would stay behind.
    const bool followsFile = HasDefaultLocalName();
    // The references hear of the new name while Identity() still gives the old one. A change of
    // path alone doesn't concern them. Telling one reference can remove others, hence the watchers
    // and the test for null.
    if (action && Identity().CompareIgnoringPath(newIdentity) != 0)
        for (const LinkRefWatcher& ref : WatchRefs(GetRefs(), LibraryLinkRef::kType))
            if (ref.Get())
                (void)static_cast<LibraryLinkRef*>(ref.Get())->LibraryNameChanging(newIdentity);
    const MgErr err = DownLoadableLinkObj::UpdateNameSelf(newIdentity, action);
    // Done even if the base class returned an error: the empty name takes whatever file name
    // Identity() has by now.
    if (followsFile)
        SetLocalName("");
    return err;
}

// -- Members

static LibraryItem* FindItem(JQLibrary* library, const LinkIdentity& identity, QuadChar refKind)
{
    // Each member has a reference of the given kind, and that reference leads back to its item in
    // the contents.
    const LinkRef* const ref = FindLinkRefInList(library->GetRefs(), identity, refKind, false);
    return ref ? static_cast<const LibraryLinkRef*>(ref)->GetReferItem() : nullptr;
}

LibraryItem* JQLibrary::FindKQItem(const LinkIdentity& unit) { return FindItem(this, unit, LibToAbstractKQRef::kType); }
LibraryItem* JQLibrary::FindSubLibItem(const LinkIdentity& library) { return FindItem(this, library, LibToSubLibRef::kType); }

QuadChar JQLibrary::PersistentGUIDToLibItemType(const _GUID& guid) const
{
    return guid == ProjectPropertyFolderItemID ? PropertyFolder::kType : LibItemTypeFromGUID(guid, nullptr);
}

// A plain library has no special kinds, so this version always fails. Libraries that do have them
// override it.
std::unique_ptr<LibraryDocItem> JQLibrary::NewSpecialDocItem(QuadChar type, const _GUID&, MgErr* err)
{
    DBG_REPORT(kDWarnInternal, "Invalid lib item type");
    *err = kArgErr;
    return nullptr;
}

std::unique_ptr<LibraryFolder> JQLibrary::NewPropertyDefFolder(const std::string&, const _GUID&, MgErr* err)
{
    DBG_REPORT(kDWarn, "Property Def Item belongs to a non-class!");
    *err = kMemErr;
    return nullptr;
}

MgErr JQLibrary::AddFriend(const LinkIdentity& identity, bool isLibrary)
{
    if (identity.GetContext() != Identity().GetContext())
        return kForeignFriendErr;
    if (identity == Identity())
        return kItselfAsFriendErr;
    // Adding the same friend twice succeeds without a second reference. A unit and a library are
    // looked up under different kinds, so one doesn't hide the other.
    if (FindLinkRefInList(GetRefs(), identity, isLibrary ? LibToFriendLibRef::kType : LibToFriendKQRef::kType, false))
        return kNoErr;
    return CodeOf([&] {
        LinkRef* const ref = isLibrary ? static_cast<LinkRef*>(new LibToFriendLibRef(identity, this)) : new LibToFriendKQRef(identity, this);
        return LinkRef::CompleteCreation(ref, nullptr, false);
    });
}

// -- Completion

MgErr JQLibrary::CompleteCreationHead(OrNull<LoadState*> load)
{
    if (const MgErr err = DownLoadableLinkObj::CompleteCreationHead(load))
        return err;
    MgErr err = kNoErr;
    // The list is emptied before the loop, so completing again can't make the same link objects
    // twice. After the first error the rest are passed over: if the second of three items fails,
    // the third gets no link object and isn't queued again.
    for (LibraryDataItem* const item : std::exchange(m_pendingDataItems, {}))
        err = err ? err : item->MakeLinkObj();
    // Comes after the data items, so that a unit loaded here can already find them by name.
    if (!err)
        for (const LinkRefWatcher& ref : WatchRefs(GetRefs(), LibraryLinkRef::kType))
            if (ref.Get())
                (void)static_cast<LibraryLinkRef*>(ref.Get())->PossiblyLoadRefeeIfReferComplete(load);
    return err;
}

// Marks references that LoadMembers has handled: the rename that causes the load passes over them.
constexpr LinkRefFlag kRefPartialLoadDone = kRefRenamed;

MgErr JQLibrary::LoadMembers(LoadState* load, QuadChar refKind)
{
    for (const LinkRefWatcher& ref : WatchRefs(GetRefs(), refKind)) {
        if (!ref.Get())
            continue;
        // Set before LoadRefee, so the mark is in place for anything the load sets off.
        ref.Get()->SetFlags(kRefPartialLoadDone);
        const JQContext* const context = ref.Get()->Identity().GetContext();
        // Nothing is loaded into a context that has begun to close. A member that is already in
        // memory still takes part in the walk below.
        if (!ref.Get()->GetRefee() && !(context && context->StateFlags() & kContextCloseBegun)) {
            (void)ref.Get()->LoadRefee(load);
            // The reference is read again after the load, because loading may have removed it.
            LinkObj* const loaded = ref.Get() ? ref.Get()->GetRefee() : nullptr;
            if (loaded && CloseOperation::GCloseOp().IsInProgress())
                (void)loaded->Purge(0, 0);  // the member stays in memory until the close operation ends
            else if (loaded)
                DBG_REPORT(kDWarn, "You have loaded a refee in FinishPartialLoad; no close op was in progress. It is now the callers duty to "
                                   "find all refees loaded in this recursive function and call Purge at some point. Good luck.");
        }
        // A nested library continues with its own members here, and so on downwards.
        if (ref.Get() && ref.Get()->GetRefee())
            (void)ref.Get()->GetRefee()->FinishPartialLoad(load);
    }
    return kNoErr;
}

// Returns 1 if this call walked the members, even when that failed, and 0 if there was nothing to
// do.
int32_t JQLibrary::FinishPartialLoad(LoadState* load)
{
    if (HasFlags(kObjRenamed))
        return 0;
    // Set before the walk, so that libraries that reach each other again end the recursion at the
    // test above. It also stays set when the walk is suppressed, so a later call returns 0 as long
    // as the flag remains.
    SetFlags(kObjRenamed);
    if (gSuppressUpdateNamePreflight)
        return 0;
    const JQContext* const context = Identity().GetContext();
    const MgErr err = CodeOf([&] {
        // The context flag holds back units only. Nested libraries are loaded in either case,
        // after the units.
        if (!context || !(context->StateFlags() & kContextLoadsNoMembers))
            (void)LoadMembers(load, LibToAbstractKQRef::kType);
        return LoadMembers(load, LibToSubLibRef::kType);
    });
    if (err)
        DBG_REPORT(kDWarnInternal, "Members of " << Identity() << " are missing, error " << err);
    return 1;
}

// -- Files

bool IsLibraryFileType(QuadChar fileType)
{
    for (const QuadChar type : {kLibraryLinkObjType, kClassLinkObjType, kStatechartLibraryType, kPackedLibraryLinkObjType})
        if (fileType == type)
            return true;
    return false;
}

// Judges by the extension in the name alone and doesn't open the file. No path means no library.
bool IsAnyLibraryTypeFile(OrNull<const PathRef*> path) { return path && IsLibraryFileType(PathRef::GetTypeFromExtension(path->Name())); }
