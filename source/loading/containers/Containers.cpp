/*
 * Tells where a path leads by asking the disk first and containers next. The resulting FilePlace
 * keeps the container open for later calls of Read and Open. Off the disk, the container is the
 * application's own file if the path lies in it, or else the nearest existing file above the path.
 * The rest of the path is looked up inside as it is, then by qualified name, and at last in an
 * archive nested in that container. The startup thread shares recently used containers through
 * gKept; other threads open their own.
 */
#include "loading/containers/Containers.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "core/threads/ThThread.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/UnixPath.h"
#include "files/resources/ResourceManager.h"
#include "linker/graph/FileState.h"
#include "linker/graph/LinkObj.h"
#include "loading/containers/ArchiveComponent.h"
#include "loading/containers/ArchiveContainer.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/containers/BoundApp.h"
#include "loading/containers/PackedContainer.h"
#include "loading/containers/PackedLibraryAccess.h"
#include "loading/containers/PackedLibraryFile.h"
#include "loading/containers/PackedLibraryPaths.h"
#include <algorithm>
#include <deque>

MgErr FilePlace::Read(UHandle* newContents) const
{
    return error ? error : container ? container->Read(path, newContents) : ReadFileIntoHandle(path, newContents, false);
}

MgErr FilePlace::Open(int32_t* refnum) const
{
    // The open file is handed out once. Its refnum becomes 0, so the deleter no longer closes it
    // and the caller must. Copies of this place share the refnum, so a later call on any of them
    // opens the file anew.
    if (opened && *opened) {
        *refnum = std::exchange(*opened, 0);
        return kNoErr;
    }
    return error ? error : container ? container->Open(path, refnum) : ROpenFile(&path, kFMReadOnly, refnum, nullptr, nullptr);
}

// -- Open containers

static std::deque<std::shared_ptr<Container>> gKept;

// Drops only the list's own pointers. A container that a FilePlace still holds stays open until
// that place is gone.
void ReleaseContainers() { gKept.clear(); }

// Returns the container at that path, opening it if needed. Searches pass through any number of containers, so only the last few stay open.
// Each thread has its own. Unlike disks, containers distinguish names by case.
template <class Kind, class... Source> static std::shared_ptr<Kind> Keep(const PathRef& path, Source&... source)
{
    // gKept has no lock, so only the startup thread may touch it.
    if (!ThIsStartUpThread())
        return std::make_shared<Kind>(source...);
    constexpr size_t kMost = 4;
    std::shared_ptr<Kind> container;
    const auto isIt = [&](const auto& kept) {
        // A container at the same path but of another class doesn't match, because the cast gives
        // null. The search stops at the first match, which leaves it in `container`.
        container = kept->path.IsEqual(path, kExactCase) ? std::dynamic_pointer_cast<Kind>(kept) : nullptr;
        return container != nullptr;
    };
    // A container that is found is taken out here and put back in front below, so the one unused
    // for longest is at the back.
    if (const auto kept = std::ranges::find_if(gKept, isIt); kept != gKept.end())
        gKept.erase(kept);
    else
        container = std::make_shared<Kind>(source...);
    if (IsArcCaching())
        gKept.push_front(container);
    // With four kept, a fifth goes in front and the last one is dropped. It closes unless someone
    // else still holds it.
    if (gKept.size() > kMost)
        gKept.pop_back();
    return container;
}

std::shared_ptr<PackedContainer> OpenPackedLibrary(const PathRef& file) { return Keep<PackedContainer>(file, file); }

// -- The application's own file

static BoundApp AppOf(OrNull<const JQContext*> context)
{
    Path file = nullptr;
    if (!context || !context->GetBoundFile())
        return {};
    OrThrow(context->GetBoundFilePath(&file));
    const BoundApp app{PathRef(ConstPath(file)), context->GetBoundFile()};
    FDestroyPath(&file);
    return app;
}

// An application without an open file or with an empty path holds nothing.
static bool Holds(const BoundApp& app, const PathRef& path) { return app.refnum && app.path.Depth() > 0 && path.IsWithin(app.path, kIgnoreCase); }

static std::shared_ptr<Container> OpenApp(const BoundApp& app)
{
    // Whether the file has a zip resource with the id 0 decides which class reads it.
    int32_t isZipped = 0;
    RExists(app.refnum, kZipResource, 0, &isZipped);
    return isZipped ? std::shared_ptr<Container>(Keep<ZipContainer>(app.path, app)) : Keep<ArchiveContainer>(app.path, app);
}

// -- By the path

// Returns the file that the path leads into, or an invalid path if it leads into none.
static PathRef FileAround(const PathRef& path)
{
    // Climbs until something exists. If /a/lib is a file, /a/lib/x/y gives /a/lib. If the first
    // existing item is a folder, the path leads into no file.
    for (PathRef above = LongestUnixPart(path.Parent()); above.Depth() > 0; above = above.Parent())
        if (const FileExistence found = FExists(&above))
            return found == kFileThere ? above : PathRef();
    return PathRef();
}

// Goes by the name alone: any file that is neither a zip nor a packed library is taken for an
// archive until opening it fails.
static QuadChar KindOf(const PathRef& file) { return IsZipExtension(file.Name()) ? kInZip : IsJQLibpPath(file) ? kInPackedLibrary : kInArchive; }

QuadChar FindContainerKind(const PathRef& path)
{
    const PathRef file = FileAround(path);
    const QuadChar kind = file.IsValid() ? KindOf(file) : 0;
    // With an archive at depth 3, a path of depth 4 counts as inside, but one of depth 5 gives 0.
    return kind == kInArchive && path.Depth() > file.Depth() + 1 ? 0 : kind;  // archives have no folders
}

// Returns the packed library at `file`. A context has only one packed library of each name: if another one is loaded, this returns null.
static std::shared_ptr<Container> PackedLibraryAt(const PathRef& file, OrNull<JQContext*> context)
{
    LinkObj* const loaded = context ? FindLoadedPackedLibrary(file.Name(), context) : nullptr;
    // LookInContainers turns this null into kNotFoundErr.
    if (loaded && !loaded->Identity().GetRawPath()->IsEqual(file, kIgnoreCase))
        return nullptr;
    PackedLibraryFile* const open = loaded ? loaded->GetPackedFile() : nullptr;
    // A loaded library shares its own container, so its file isn't opened a second time.
    return open && open->Container() ? open->Container() : OpenPackedLibrary(file);
}

static std::shared_ptr<Container> ContainerAround(const PathRef& path, OrNull<JQContext*> context)
{
    // The context's application is asked before the global one.
    for (const BoundApp& app : {AppOf(context), gBoundApp})
        if (Holds(app, path))
            return OpenApp(app);
    const PathRef file = FileAround(path);
    if (!file.IsValid())
        return nullptr;
    switch (KindOf(file)) {
    case kInZip: return Keep<ZipContainer>(file, file);
    case kInPackedLibrary: return PackedLibraryAt(file, context);
    default: return Keep<ArchiveContainer>(file, file);
    }
}

// -- The question

static MgErr LookInside(FilePlace* place, const PathRef& inside)
{
    place->path = inside;
    // An empty relative path means the container itself, which isn't a file inside it.
    return inside.Depth() > 0 ? place->container->GetInfo(inside, &place->info) : kNotFoundErr;
}

// An archive may lie in another container.
static MgErr LookInArchive(FilePlace* place, const PathRef& path)
{
    const PathRef archive = path.Parent();
    const std::shared_ptr<Container> outer = place->container;
    // The archive must lie below the outer container's file. For /a/b.zip/m the parent is b.zip
    // itself, at the same depth, so the search ends. For /a/b.zip/c/m the parent is one deeper,
    // and c is opened as an archive.
    if (archive.Depth() <= outer->path.Depth())
        return kNotFoundErr;
    place->container = Keep<ArchiveContainer>(archive, *outer, archive);
    return LookInside(place, archive.GetRelativePathFromThisToThat(path, kIgnoreCase));
}

static MgErr LookInContainers(FilePlace* place, const PathRef& path, OrNull<JQContext*> context, OrNull<const std::string*> qualifiedName)
{
    place->container = ContainerAround(path, context);
    if (!place->container)
        return kNotFoundErr;
    MgErr err = LookInside(place, place->container->path.GetRelativePathFromThisToThat(path, kIgnoreCase));
    // Only kNotFoundErr lets the search go on to the name and then to a nested archive. Any other
    // error ends it and is returned.
    if (err == kNotFoundErr && qualifiedName)
        if (const PathRef named = place->container->PathOfItem(*qualifiedName); named.IsValid())
            err = LookInside(place, named);
    return err == kNotFoundErr ? LookInArchive(place, path) : err;
}

// Returns null if there is no such file on the disk, or it can't be opened.
static std::shared_ptr<int32_t> OpenOnDisk(const PathRef& path)
{
    // After FilePlace::Open has taken the refnum it is 0, and only the integer is deleted.
    const auto close = [](int32_t* refnum) {
        if (*refnum)
            RCloseFile(*refnum);
        delete refnum;
    };
    std::shared_ptr<int32_t> opened;
    const MgErr err = CodeOf([&]() -> MgErr {
        opened.reset(new int32_t(0), close);
        return ROpenFile(&path, kFMReadOnly, opened.get(), nullptr, nullptr);
    });
    return err ? nullptr : opened;
}

static FilePlace Find(const PathRef& path, OrNull<JQContext*> context, OrNull<const std::string*> qualifiedName)
{
    FilePlace place{.path = path, .exists = FExists(&path)};
    if (place.exists)
        return place;
    place.error = CodeOf([&] { return LookInContainers(&place, path, context, qualifiedName); });
    // The failed search may have left a container and a relative path in `place`, so a fresh one
    // with the whole path is returned.
    if (place.error)
        return {.path = path, .error = place.error};
    place.exists = place.info.type == kFolderType ? kFolderThere : kFileThere;
    return place;
}

FilePlace FindPlace(const PathRef& path, OrNull<JQContext*> context) { return Find(path, context, nullptr); }

static void NoteFileState(const LinkIdentity& identity, const FilePlace& place)
{
    // A file that wasn't found leaves the remembered state as it was.
    if (!place.exists)
        return;
    identity.ResetFileState();  // the file may have been packed since
    identity.SetFileStateIfUnchecked(FileStateIn(place.container ? place.container->kind : 0));
}

FilePlace FindPlace(const LinkIdentity& identity)
{
    const FilePlace place = Find(*identity.GetRawPath(), identity.GetContext(), &identity.GetDelimitedName());
    NoteFileState(identity, place);
    return place;
}

FilePlace FindPlaceToOpen(const LinkIdentity& identity)
{
    const PathRef& path = *identity.GetRawPath();
    // If opening fails for whatever reason, FindPlace searches from the start. A file that exists
    // but couldn't be opened is then returned as found, and Open tries it again.
    FilePlace place{.path = path, .exists = kFileThere, .opened = OpenOnDisk(path)};
    if (place.opened)
        NoteFileState(identity, place);
    else
        place = FindPlace(identity);
    return place;
}

MgErr FileInContainer(const PathRef& path, OrNull<QuadChar*> type)
{
    const FilePlace place = FindPlace(path, nullptr);
    // Only containers fill in `info`, so a file on the disk gives the type of an empty record.
    if (type)
        *type = place.info.type;
    return place.container ? kNoErr : place.exists ? kArgErr : place.error;
}
