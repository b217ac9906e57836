/*
 * Resolves a library's identity to a LinkObj, creating the object if no usable one exists. Control
 * runs from LoadLibraryForRef through FindOrLoad, which tries the surrounding packed library, the
 * host, memory and at last the file. For a file, the document is opened and checked first, its
 * name is compared with the requested one, and only then is an object made and filled. The stages
 * share the LoadState, which carries cancellation and the files that have failed, and a watcher
 * for the library just made, so that a failure or lack of memory can undo it. DiscardLibrary is
 * that undo step and must run while the watcher still sees the object.
 */
#include "libraries/LibraryLoader.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/LettingGo.h"
#include "core/memory/MemoryWatch.h"
#include "files/paths/PathFunctions.h"
#include "components/IRTProtocol.h"
#include "libraries/LibraryRefs.h"
#include "libraries/LibrarySignature.h"
#include "libraries/PackedLibrary.h"
#include "libraries/StatechartLibrary.h"
#include "libraries/project/ProjectDocument.h"
#include "libraries/project/PropertyVariants.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "loading/containers/PackedLibraryFile.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "loading/LoadProgress.h"
#include "loading/XMLFileLocator.h"
#include "types/core/variants/DataVersion.h"
#include <optional>

// Has static storage and no initialiser, so it starts out null.
NewClassLibraryProc gNewClassLibrary;

namespace {

// Members are destroyed in reverse order, so the root item is let go before the document it came
// from.
struct LibraryDocument {
    InterfacePtr<IjqProjectData> document;
    InterfacePtr<IjqProjectDataItem> root;
    MD5Digest digest;
};

// -- The name that a library has by its file

std::string ReadContainer(IjqProjectDataItem* root, const LinkIdentity& identity)
{
    // Reads the containing library's name straight from the property bag, because the name is
    // needed before any library object exists. A missing key gives an empty string, which means
    // that the library has no container; a failed read throws.
    const auto bag = InterfacePtr<IjqProjectPropertyBag>::Ask(root, IID_IjqProjectPropertyBag);
    if (!bag)
        OrThrow(kArgErr);
    JqVariant* read = nullptr;
    int32_t found = 0;
    OrThrow(GetPropertyBagItem(identity.GetContext(), bag.Get(), kLibContainingLibKey, &read, &found, nullptr));
    // Owns the variant from here on, so it is freed even if the text conversion throws.
    const std::unique_ptr<JqVariant> value(read);
    MgErr err = kNoErr;
    const std::string container = found && value ? TextOf(*value, &err) : "";
    OrThrow(err);
    return container;
}

// Builds the qualified name from the container that the file states plus the file's own name. With
// container "A.lib" and file "B.lib" the result has two parts, "A.lib" and "B.lib". Throws on
// failure, so OpenDocument wraps the call in CodeOf.
void TakeNameFromFile(IjqProjectDataItem* root, LinkIdentity* identity)
{
    QualifiedName name;
    OrThrow(name.FromString(ReadContainer(root, *identity)));  // the container may itself lie in another library
    bool isPackedItself = false;
    // Inside a packed file the outermost part is replaced by the packed file's name: container
    // "Old.lib:Mid.lib" in "New.pack" becomes "New.pack:Mid.lib". If no container is stated, the
    // library is the packed one itself, and the packed file's name is its whole name.
    if (PathRef packed; identity->IsInPackedLibrary() && !JQLibpDivideJQLibpPath(*identity->GetRawPath(), &packed, nullptr)) {
        isPackedItself = name.GetNumParts() == 0;
        name.RemovePart(0);  // the name that the file had before it was packed
        OrThrow(name.InsertPart(packed.Name(), 0));
    }
    if (!isPackedItself)
        OrThrow(name.InsertPart(identity->FileName(), name.GetNumParts()));
    OrThrow(identity->SetName(name));
}

// -- Documents

// Returns the digest that the host has itself: by it, hosts compare classes and packed libraries.
std::optional<MD5Digest> DigestFromHost(const LinkIdentity& identity)
{
    // Only packed libraries and classes are asked for at the host; for other extensions the digest
    // comes from the content alone.
    const QuadChar type = PathRef::GetTypeFromExtension(identity.FileName());
    uint8_t digest[16];
    if ((type != kPackedLibraryLinkObjType && type != kClassLinkObjType) || !Component<IRTProtocol>::Get().GetDownloadedSignature(identity, digest))
        return std::nullopt;
    return MD5Digest(digest);
}

// Turns raw bytes into a checked document. The order matters: the signature check comes before the
// parser sees the bytes, the lock check needs the parsed root and the signature result, and the
// identity is renamed only once everything else has succeeded.
MgErr OpenDocument(LinkIdentity* identity, const char* bytes, uint32_t size, bool byItself, LibraryDocument* out)
{
    bool isSigned = false;
    const std::optional<MD5Digest> known = DigestFromHost(*identity);
    // Takes the size by address, so the parser below works with whatever length this check leaves
    // in it.
    MgErr err = CheckLibrarySignature(bytes, &size, known ? &*known : nullptr, &out->digest, &isSigned);
    if (!err)
        err = OpenProjectDataFromBuffer(out->document.Out(), identity->GetPath(), bytes, size);
    if (!err)
        err = out->document->GetRoot(out->root.Out()) < 0 ? kCorruptErr : CheckLibraryLock(out->root.Get(), isSigned, *identity);
    // With byItself the requested name stays, so the caller's comparison of names can't fail
    // because of the container.
    return err || byItself ? err : CodeOf([&] { TakeNameFromFile(out->root.Get(), identity); });
}

// Locates the file, moves the identity to the place where it was found, and opens the contents. If
// either search fails, the result is kNotFoundErr, which LoadFromFile doesn't count as a damaged
// file.
MgErr OpenDocumentFile(LinkIdentity* identity, LoadState* load, const LibraryLoadOptions& options, LibraryDocument* out)
{
    const QuadChar fileType = PathRef::GetTypeFromExtension(identity->FileName());
    XMLFileLocator first(*identity, fileType, load);
    FileLocator& locator = options.locator ? *options.locator : first;
    if (locator.LocateFile())
        return kNotFoundErr;
    const LinkIdentity found = locator.GetIdentity();
    XMLFileLocator second(found, fileType, load);  // the caller's locator only knows where the file is; this one also has its contents
    if (options.locator && second.LocateFile())
        return kNotFoundErr;
    // Without a locator from the caller, the first search already has the contents, and the second
    // locator stays idle.
    XMLFileLocator& source = options.locator ? second : first;
    // Must come before OpenDocument, which uses this path for the document and takes the library's
    // name from it.
    if (const MgErr err = identity->SetPathOrEmpty(found.GetRawPath()))
        return err;
    // Owns the buffer until the function returns; OpenDocument gets a bare pointer into it.
    AutoDSHandle<UHandle> contents;
    if (const MgErr err = source.ReadContents(contents.Slot()))
        return err;
    return OpenDocument(identity, reinterpret_cast<const char*>(*contents.Get()), DSGetHandleSize(contents), options.byItself, out);
}

// -- Objects

MgErr CheckVersion(uint32_t version, MgErr older) { return version == gJQAPIVersion ? kNoErr : version < gJQAPIVersion ? older : kNewerVersionErr; }

bool IsPackedFile(const LinkIdentity& identity) { return IsJQLibpPath(*identity.GetRawPath()); }

// Picks the class of object by the kind of the root element. An ordinary library and a packed one
// share kLibraryElement and differ only by path, so the path decides. Returns null with *err set
// if the kind is unknown or the version doesn't suit.
JQLibrary* NewLibrary(_jqProjectDataType kind, const LinkIdentity& identity, uint32_t version, const LibraryLoadOptions& options, MgErr* err)
{
    // An object made just to read links is not listed, so searches can't hand it out as the real
    // library.
    const bool listed = !options.rec;
    *err = kNoErr;
    switch (kind) {
    case kLibraryElement:
        // Packed libraries must match gJQAPIVersion exactly, and this is tested before the object
        // is made. Plain libraries have their version checked later, in FillLibrary.
        if (!IsPackedFile(identity))
            break;
        *err = CheckVersion(version, kOlderPackedLibraryErr);
        return *err ? nullptr : new JQPackedLibrary(identity, version, listed, options.byItself);
    case kWigletElement:
    case kHexletElement: break;
    case kStatechartElement: return new JQStatechartLinkObj(identity, version, listed);
    default:
        if (kind == kClassElement && gNewClassLibrary)
            return gNewClassLibrary(identity, version, listed, err);
        *err = kCorruptErr;
        return nullptr;
    }
    return new JQLibrary(identity, version, listed, options.byItself);
}

// Brings a new object to its usable state: packed file, items, initialisation, version check, then
// linking. Each step runs only if the earlier ones succeeded. A links-only load stops before
// linking.
MgErr FillLibrary(JQLibrary* library, IjqProjectDataItem* root, LoadState* load, const LibraryLoadOptions& options)
{
    // A real error wins over cancellation, so the caller learns the cause.
    const auto cancelledOr = [load](MgErr err) { return err ? err : load->cancelled ? kCancelledErr : kNoErr; };
    JQContext* const context = library->Identity().GetContext();
    MgErr err = kNoErr;
    // The packed file is opened before Load. During a download session the file is left alone.
    if (library->IsJQLibp() && !Component<IRTProtocol>::Get().HasDownloadSession(context)) {
        err = static_cast<JQPackedLibrary*>(library)->OpenFile();
        // A links-only read accepts packed files of other platforms, since this check is skipped
        // for it.
        if (!err && !options.rec)
            err = library->GetPackedFile()->CheckTargetPlatform();
    }
    if (!err)
        err = library->Load(root, false, load, options.rec);
    if (!err)
        err = library->Initialize(load);
    if (!err)
        err = cancelledOr(CheckVersion(library->FileVersion(), kOlderLibraryErr));
    if (err || options.rec)
        return err;
    err = LinkObj::CompleteCreation(library, load);
    if (!err && !library->IsJQLibp() && !library->Identity().IsInPackedLibrary())
        err = library->TestIfSelfChangedGoodBadState();
    if (err || load->cancelled)
        return cancelledOr(err);
    // Goes through watchers and tests each one, because loading one container may remove other
    // references. A container that can't be loaded doesn't fail this library, so the result is
    // ignored.
    for (const LinkRefWatcher& ref : WatchRefs(library->GetRefs(), SubLibToLibRef::kType))
        if (ref.Get())
            (void)ref.Get()->LoadRefee(load);  // a nested library loads its container
    // Cancellation may have come while the containers were loading.
    return cancelledOr(kNoErr);
}

// Returns all objects that a packed library's file has brought, followed by the library itself.
std::vector<LinkObjWatcher> WithMembers(LinkObj* library)
{
    // The members are gathered into watchers first, because removing objects while iterating over
    // them would disturb the iterator. Without an open packed file the list holds just the
    // library.
    std::vector<LinkObjWatcher> objects;
    const PackedLibraryFile* const file = library->GetPackedFile();
    for (const QuadChar kind : {kAnyKQLinkObjType, kLibraryLinkObjType})
        for (LinkObjIterator members(kind); file && file->Container() && members.More(); members.Next())
            if (library->Identity().IsOwnerOf(members.Current()->Identity(), false))
                objects.emplace_back(members.Current());
    objects.emplace_back(library);
    return objects;
}

// Makes the object and fills it. On failure the half-filled object is discarded here and null is
// returned, so callers need not clean up.
LinkObj* CreateLibrary(const LinkIdentity& identity, const LibraryDocument& source, LoadState* load, const LibraryLoadOptions& options, MgErr* err)
{
    uint32_t version = 0;
    _jqProjectDataType kind = kUnknownElement;
    if (source.document->GetVersion(&version) < 0 || source.root->GetType(&kind) < 0) {
        *err = kCorruptErr;
        return nullptr;
    }
    JQLibrary* const library = NewLibrary(kind, identity, version, options, err);
    if (!library)
        return nullptr;
    library->FileDigest() = source.digest;
    // Filling may delete the library, so the cleanup below asks the watcher instead of trusting
    // the raw pointer.
    const LinkObjWatcher watcher(library);
    *err = CodeOf([&] { return FillLibrary(library, source.root.Get(), load, options); });
    if (*err && watcher.Get())
        DiscardLibrary(library);
    // A links-only load returns from FillLibrary before CompleteCreation, so the flag is cleared
    // here.
    if (!*err && options.rec)
        library->ClearFlags(kObjIncomplete);
    return *err ? nullptr : library;
}

// -- Where a library is looked for

LinkObj* Refuse(MgErr* err, const LinkIdentity& found, const LinkIdentity& wanted)
{
    DBG_REPORT(kDPrintf, "Lib nesting mismatch " << found << " not equal " << wanted);
    *err = kNotFoundErr;
    return nullptr;
}

// The plain search by name goes first; the Ex search is the fallback when it finds nothing.
LinkObj* FindLoaded(const LinkIdentity& identity)
{
    LinkObj* const byName = LinkObjFindByName(identity, kLibraryLinkObjType);
    return byName ? byName : LinkObjFindByNameEx(identity, kLibraryLinkObjType);
}

// Loads the packed library that holds the identity, if it isn't loaded yet. Returns true if that has settled the search, with `found` or
// `err` set.
bool LoadThroughPackedLibrary(MgErr* err, const LinkIdentity& identity, LoadState* load, LinkObjWatcher* made, LinkObj** found)
{
    PathRef file;
    // A packed file isn't a member of itself, so the search goes on with kNoErr. A path that can't
    // be divided settles the search with kNotFoundErr.
    if (IsPackedFile(identity) || JQLibpDivideJQLibpPath(*identity.GetRawPath(), &file, nullptr)) {
        *err = IsPackedFile(identity) ? kNoErr : kNotFoundErr;
        return *err;
    }
    const LinkIdentity packed = LinkIdentity::LinkIdentityFromPath(&file, identity.GetContext());
    // If the packed library is already in memory there is nothing to load, and FindOrLoad
    // continues with its other sources.
    if (FindLoaded(packed))
        return false;
    *err = LoadPackedLibraryFor(packed, load, [&] { return *found = FindLoaded(identity); }, made);
    // The packed library was loaded but doesn't hold the wanted member.
    if (!*err && !*found)
        *err = kNotFoundErr;
    return true;
}

// Accepts the host's object only if it is a library. In every other case the result is
// kNotFoundErr, whatever the host reported.
LinkObj* Download(MgErr* err, const LinkIdentity& identity)
{
    LinkObj* const object = Component<IRTProtocol>::Get().DownLoadableLinkObj_Download(err, identity);
    if (object && object->InheritsFrom(kLibraryLinkObjType))
        return object;
    if (object)
        DBG_REPORT(kDWarn, "Did not download the correct type of LinkObj");
    *err = kNotFoundErr;
    return nullptr;
}

// Loads from given bytes or from the file. Files that failed are noted in the LoadState, so that
// other references to the same file fail at once instead of reading it again. options.made must
// not be null; LoadLibraryForRef sees to that.
LinkObj* LoadFromFile(MgErr* err, const LinkIdentity& wanted, LoadState* load, const LibraryLoadOptions& options)
{
    const MemoryWatch memory;
    // A copy, because opening the document changes its path and name, and the result is compared
    // with the requested identity below.
    LinkIdentity identity = wanted;
    const auto noteFailure = [&] {
        if (!memory.WasShort())  // otherwise the file may be sound, and the next load may have more memory
            load->failedFiles.AddPath(identity.GetPath());
    };
    LibraryDocument source;
    if (!identity.HasEmptyPath() && load->failedFiles.Contains(identity.GetPath())) {
        *err = kCorruptErr;
        return nullptr;
    }
    *err = options.bytes ? OpenDocument(&identity, options.bytes, options.size, options.byItself, &source)
                         : OpenDocumentFile(&identity, load, options, &source);
    if (*err) {
        // A file that wasn't found is not noted as failed.
        if (*err != kNotFoundErr)
            noteFailure();
        return nullptr;
    }
    // If "A.lib:B.lib" was wanted but the file names "C.lib" as its container, the identities
    // differ and the load is refused, unless the load accepts unqualified names at top level.
    if (!(identity == wanted) && !load->flags.Has(LoadStateFlags::kTopLevelNoQual))
        return Refuse(err, identity, wanted);
    // Searched again, because the identity now has the name and path from the file and may match a
    // library that is already loaded.
    if (LinkObj* const found = options.rec ? nullptr : FindLoaded(identity))
        return found;
    LinkObj* const library = CreateLibrary(identity, source, load, options, err);
    options.made->Watch(library);
    if (*err)
        noteFailure();
    return library;
}

// Tries the sources in a fixed order. The packed library goes first, as loading it may bring the
// wanted member into memory; a links-only load or one by itself skips it, and so does a download
// session.
LinkObj* FindOrLoad(MgErr* err, const LinkIdentity& identity, LoadState* load, const LibraryLoadOptions& options)
{
    IRTProtocol& host = Component<IRTProtocol>::Get();
    LinkObj* found = nullptr;
    if (!options.byItself && !options.rec && identity.IsInPackedLibrary() && !host.HasDownloadSession(identity.GetContext()) &&
        LoadThroughPackedLibrary(err, identity, load, options.made, &found))
        return found;
    if (host.DownLoadableLinkObj_ShouldDownload(identity))
        return Download(err, identity);
    // The Ex search may return a library with another identity. It is used only if the load
    // accepts unqualified names, and is refused otherwise.
    if (LinkObj* const loaded = options.rec ? nullptr : LinkObjFindByNameEx(identity, kLibraryLinkObjType))
        return loaded->Identity() == identity || load->flags.Has(LoadStateFlags::kTopLevelNoQual) ? loaded : Refuse(err, loaded->Identity(), identity);
    return LoadFromFile(err, identity, load, options);
}

}  // namespace

void DiscardLibrary(LinkObj* library)
{
    const LettingGo reserve;
    const AutoCloseOperation close;
    library->ClearFlags(kObjIncomplete);
    // Filled before each removal, because the object's references are gone afterwards. Watchers
    // are used since removing one object may also delete others on the list.
    std::vector<LinkObjWatcher> needed;
    for (const LinkObjWatcher& object : WithMembers(library)) {
        if (!object.Get())
            continue;
        for (AllRefsIterator refs(object.Get()->GetRefs()); refs.More(); refs.Next())
            if (refs.Current()->GetRefee() && !refs.Current()->ConsentsToPurgeRefee())
                needed.emplace_back(refs.Current()->GetRefee());
        // Must come before the removal, while the object can still be asked who refers to it.
        NoteWhoLoses(object.Get());
        (void)object.Get()->RemoveNoRecurse();
    }
    for (const LinkObjWatcher& object : needed)
        if (object.Get())
            (void)object.Get()->Purge(0, 0);  // they stay if other objects need them
}

// Entry point around FindOrLoad. It turns exceptions into error codes, keeps the found library
// alive while the load winds down, and gives up the result if memory ran short on the way.
LinkObj* LoadLibraryForRef(MgErr* err, const LinkIdentity& identity, LoadState* load, const LibraryLoadOptions& options)
{
    CompleteWhatLackedMemory();
    const MemoryWatch memory;
    *err = kNoErr;
    LinkObjWatcher found(nullptr), made(nullptr);
    // A copy, so that `made` can point to the local watcher if the caller gave none; the cleanup
    // below relies on it.
    LibraryLoadOptions all = options;
    if (!all.made)
        all.made = &made;
    const MgErr thrown = CodeOf([&] {
        const LinkIdentity wanted = identity;  // copied, because the caller's identity may be renamed meanwhile
        // Both guards end with the lambda, the registration first and then the close operation.
        // What they do at that point may remove objects, so the library is held before they end.
        const AutoCloseOperation close;
        const RegisterLoadInProgress registration(load, !options.rec);
        found.Watch(FindOrLoad(err, wanted, load, all));
        if (found.Get())
            // A member that failed has released the library, and the caller doesn't hold it yet.
            found.Get()->AdjustPurgeability(false);
    });
    if (thrown)
        *err = thrown;
    // Asked of the watcher again, since the library may have gone in the meantime. The hold taken
    // in the lambda is given back here.
    LinkObj* const library = found.Get();
    if (library)
        library->AdjustPurgeability(true);
    if (!memory.WasShort())
        return library;
    // What this load made is removed outright. A library that existed before is merely offered for
    // purging.
    if (all.made->Get())
        DiscardLibrary(all.made->Get());  // it may lack members, or its class
    else if (library)
        (void)library->MarkAndPurge(0, 1);
    NoteLackOfMemory();
    *err = kMemErr;
    return nullptr;
}

MgErr LoadPackedLibraryFor(const LinkIdentity& packed, LoadState* load, const std::function<bool()>& isThere, OrNull<LinkObjWatcher*> made)
{
    MgErr err = kNoErr;
    // Goes through the full search, so a packed library that is already in memory is found and not
    // loaded twice.
    LinkObj* const library = LoadLibraryForRef(&err, packed, load, {.made = made});
    if (err || !library)
        return err ? err : kNotFoundErr;
    // The result is still kNoErr when the member is missing, so callers must check for it
    // themselves, as LoadThroughPackedLibrary does.
    if (!isThere())
        // Frees the library unless another object needs it, because a better file may replace this one.
        (void)library->Purge(0, 1);
    return kNoErr;
}
