/*
 * Finds, describes, lists and extracts files in zip containers. Calls that take a whole path split
 * it at the first zip name, open that zip for reading in a local Zip and pass it on to the
 * functions for an open zip. Those turn the inside path into a platform-independent entry name and
 * look it up. If the zip has no such entry, the queries for information and the extraction try the
 * parent of the path as an archive stored in the zip. An inside path has to be relative, which is
 * also how a failed split is recognised.
 */
#include "loading/containers/ZipFiles.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/manager/FileBufs.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/ArchiveData.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/containers/BoundApp.h"
#include <cstring>

constexpr QuadChar kProjectFileType = MakeQuadChar("JQPJ");

// -- Paths

bool ZipPathInZip(const PathRef& path)
{
    if (!path.IsValid())
        return false;
    // The walk starts at the parent, so the path of a zip file itself doesn't count as lying in a
    // zip.
    for (PathRef folder = path.Parent(); folder.Depth() > 0; folder = folder.Parent())
        if (IsZipExtension(folder.Name())) {
            // A zip name that isn't on the disk doesn't end the walk. For "/a.zip/b.zip/c.txt",
            // b.zip isn't found because it is an entry of a.zip, and the next step finds a.zip.
            const int32_t found = FExists(&folder);
            if (found)
                return found == kFileThere;
        }
    return false;
}

void DivideZipPath(const PathRef& path, PathRef* zip, PathRef* inside)
{
    *zip = PathRef(PathRef::kAbsolute);
    *inside = PathRef(PathRef::kRelative);
    // Set after a name is appended, so the zip's own name still goes to the zip part:
    // "/a/b.zip/c/d.zip" becomes "/a/b.zip" and "c/d.zip". Later zip names stay in the inside
    // part, because the flag is never reset.
    bool passed = false;
    for (int32_t i = 0; i < path.Depth(); i++) {
        const std::string& name = path.ItemAt(i);
        (passed ? inside : zip)->Append(name);
        passed = passed || IsZipExtension(name);
    }
    // An absolute inside part fails IsInside, so OpenZipOfPath returns kArgErr for a path without
    // a zip.
    if (!passed)
        *inside = PathRef(PathRef::kAbsolute);
}

static bool IsInside(const PathRef& path) { return path.IsValid() && path.IsOfType(PathRef::kRelative); }

static MgErr EntryName(const PathRef& inside, std::string* name)
{
    return IsInside(inside) ? inside.ToStringCore(name, PathRef::kStringPlatformIndependent) : kArgErr;
}

// With kArgErr the entry isn't set, so callers may use it only after kNoErr. They also keep the
// zip alive as long as they use the entry.
static MgErr FindInOpenZip(const Zip& zip, const PathRef& inside, const ZipEntry** entry)
{
    if (!zip.IsOpen() || !IsInside(inside))
        return kArgErr;
    // An inside path that can't be turned into a name is reported as not found, not as a bad
    // argument.
    std::string name;
    *entry = EntryName(inside, &name) ? nullptr : zip.Find(name);
    return *entry ? kNoErr : kNotFoundErr;
}

MgErr FileInOpenZip(const Zip& zip, const PathRef& inside)
{
    const ZipEntry* entry;
    return FindInOpenZip(zip, inside, &entry);
}

MgErr FileInZipResource(int32_t refnum, const PathRef& inside)
{
    if (!refnum || !IsInside(inside))
        return kArgErr;
    Zip zip;
    const MgErr err = zip.OpenZipResource(refnum);
    return err ? err : FileInOpenZip(zip, inside);
}

// Opens the zip file that the path runs into.
static MgErr OpenZipOfPath(const PathRef& path, Zip* zip, PathRef* inside)
{
    return CodeOf([&] {
        PathRef file;
        DivideZipPath(path, &file, inside);
        return IsInside(*inside) ? zip->OpenZipFile(file, kFMReadOnly) : kArgErr;
    });
}

MgErr FileInZip(const PathRef& path)
{
    if (!path.IsValid()) {
        DBG_REPORT(kDWarn, "bad path in FileInZip");
        return kArgErr;
    }
    Zip zip;
    PathRef inside;
    const MgErr err = OpenZipOfPath(path, &zip, &inside);
    return err ? err : FileInOpenZip(zip, inside);
}

// -- Listing

MgErr ZipDirList(const Zip& zip, CPStrHandle names, ContainedFileType** records, ListedType** details, int32_t order)
{
    if (!zip.IsOpen() || !names || !records)
        return kArgErr;
    return CodeOf([&] {
        // Entries with a comment are marked as top level, the others get no flag. The names are
        // compared byte by byte, so "B" sorts before "a".
        std::vector<ContainedFile> files;
        for (const ZipEntry& entry : zip.Entries())
            files.push_back({entry.name, {entry.comment.empty() ? 0 : kListedTopLevel, PathRef::GetTypeFromExtension(entry.name), 0}});
        SortListing(&files, order, [](const std::string& a, const std::string& b) { return a < b; });
        return StoreListing(files, names, records, details);
    });
}

// -- Information

// The file may lie in an archive that lies in the zip: what ask says of that archive and the file's name in it.
template <class Ask> static MgErr AskArchiveInZip(Zip& zip, const PathRef& inside, Ask ask)
{
    uint8_t name[256];
    int32_t archive = 0;
    // It takes two names at least, the archive's and the file's. A failure up to here, even one in
    // opening the archive, is reported as kNotFoundErr; after that the result of ask is returned
    // and the archive is closed in either case.
    if (inside.Depth() < 2 || FNamePtr(&inside, name) || ZipOpenResFile(&zip, &archive, inside.Parent(), kFMReadOnly))
        return kNotFoundErr;
    const MgErr err = ask(archive, name);
    CloseArchive(archive);
    return err;
}

// Also of a folder, whose name ends in a slash there.
static MgErr GetEntryInfo(const Zip& zip, const std::string& name, CFInfoRec* info)
{
    const ZipEntry* entry = zip.Find(name);
    // A folder "docs" is stored as "docs/", so the second search finds it when the path has no
    // slash at its end.
    if (!entry)
        entry = zip.Find(name + "/");
    if (!entry)
        return zip.IsOpen() ? kNotFoundErr : kArgErr;
    const QuadChar type = entry->Type();
    *info = {};
    info->type = type;
    info->creator = kArchiveCreator;
    info->created = info->modified = entry->date;
    return kNoErr;
}

MgErr ZipGetInfoInOpenZip(Zip& zip, const PathRef& inside, CFInfoRec* info)
{
    std::string name;
    if (const MgErr err = EntryName(inside, &name))
        return err;
    const MgErr err = CodeOf([&] { return GetEntryInfo(zip, name, info); });
    // The archive is tried only if the zip has no usable entry of that name. If that fails too,
    // the caller gets the first error, not the archive's.
    const auto ask = [info](int32_t archive, ConstPStr file) { return ArcGetInfoRefNum(archive, file, info); };
    return err && !AskArchiveInZip(zip, inside, ask) ? kNoErr : err;
}

// -- Extracting

bool IsDestination(ConstPath path) { return path && path->IsValid() && path->Depth() > 0; }

static MgErr WriteOut(Zip& zip, const ZipEntry& entry, ConstPath destination)
{
    // The whole entry is read into memory before the output buffer is made, so an entry that can't
    // be read returns before the destination is opened.
    AutoDSHandle<UHandle> data;
    if (const MgErr err = zip.Read(entry, data.Slot()))
        return err;
    FileOutputBuf buffer(destination);
    MgErr err = kNoErr;
    const uint32_t size = DSGetHandleSize(data);
    if (uint8_t* const out = buffer.GetDataPointer(size, err); out)
        std::memcpy(out, *data.Get(), size);
    // The buffer is closed after a failure as well, but an earlier error takes precedence over the
    // one from closing.
    const MgErr closeErr = buffer.Close();
    return err ? err : closeErr;
}

// With a destination, out->contents isn't touched; the bytes are then in the file alone.
static MgErr ExtractBytes(Zip& zip, const ZipEntry& entry, ConstPath destination, ContainedData* out)
{
    return IsDestination(destination) ? WriteOut(zip, entry, destination) : zip.Read(entry, &out->contents);
}

// A destination is written first and then opened as a resource file from there. Without one, the
// entry is opened from its bytes in memory.
static MgErr OpenAsResFile(Zip& zip, const ZipEntry& entry, ConstPath destination, int32_t* refnum)
{
    if (IsDestination(destination)) {
        const MgErr err = WriteOut(zip, entry, destination);
        return err ? err : ROpenFile(destination, kFMReadOnly, refnum, nullptr, nullptr);
    }
    AutoDSHandle<UHandle> contents;
    const MgErr err = zip.Read(entry, contents.Slot());
    return err ? err : OpenInMemory(&contents, refnum);
}

static bool HasFileType(const std::string& name, QuadChar type)
{
    bool has = false;
    // A failure to determine the type counts as not having it.
    return !CodeOf([&] { has = PathRef::GetTypeFromExtension(name) == type; }) && has;
}

static bool MayBeResFile(const std::string& name)
{
    return IsZipExtension(name) || PathRef::HasExtensionOfType(name, kArchiveFileType) || HasFileType(name, MakeQuadChar("JQSC"));
}

MgErr ZipOpenResFile(Zip* zip, int32_t* refnum, const PathRef& path, int32_t mode)
{
    if (mode != kFMReadOnly)
        return kNotSupportedErr;
    // Without an open zip, a path that ends in a zip's name is refused, even "/a.zip/b.zip". With
    // one, a nested zip can be opened.
    if (!MayBeResFile(path.Name()) || (!zip && IsZipExtension(path.Name())))
        return kArgErr;
    // Stays unused if the caller passes a zip. Otherwise it has to live until the entry has been
    // read, since the entry is looked up in it.
    Zip own;
    PathRef inside = path;
    if (!zip)
        if (const MgErr err = OpenZipOfPath(path, &own, &inside))
            return err;
    Zip& open = zip ? *zip : own;
    const ZipEntry* entry;
    const MgErr err = FindInOpenZip(open, inside, &entry);
    return err ? err : OpenAsResFile(open, *entry, nullptr, refnum);
}

MgErr ExtractFromOpenZip(Zip& zip, const PathRef& inside, ConstPath destination, bool asBytes, ContainedData* out)
{
    std::string name;
    if (!zip.IsOpen())
        return kArgErr;
    if (const MgErr err = EntryName(inside, &name))
        return err;
    // An entry of the zip itself has precedence over a file in a nested archive. A project fills
    // out->contents or the destination even if asBytes is false, so the caller can't expect a
    // refnum for it.
    if (const ZipEntry* const entry = zip.Find(name))
        return asBytes || HasFileType(inside.Name(), kProjectFileType) ? ExtractBytes(zip, *entry, destination, out)
                                                                       : OpenAsResFile(zip, *entry, destination, &out->refnum);
    const MgErr err = AskArchiveInZip(zip, inside, [&](int32_t archive, ConstPStr file) {
        return asBytes ? ArchiveExtractResourceHandle(archive, file, &out->contents)
                       : ArchiveExtractResource(archive, file, destination, &out->refnum);
    });
    // The error from the nested archive is replaced, so the caller learns no more than that the
    // file wasn't found.
    return err ? kNotFoundErr : kNoErr;
}

MgErr ExtractFromZipResource(int32_t refnum, const PathRef& inside, ConstPath destination, bool asBytes, ContainedData* out)
{
    Zip zip;
    const MgErr err = zip.OpenZipResource(refnum);
    return err ? err : ExtractFromOpenZip(zip, inside, destination, asBytes, out);
}

MgErr OpenFileInZip(const PathRef& path, ConstPath destination, bool asBytes, ContainedData* out)
{
    if (!FIsAbsPath(&path))
        return kArgErr;
    // A zip on the path has precedence. Otherwise the path must lie within the application's own
    // file, whose open resource file is then read as a zip with the rest of the path as the
    // inside.
    if (ZipPathInZip(path)) {
        Zip zip;
        PathRef inside;
        const MgErr err = OpenZipOfPath(path, &zip, &inside);
        return err ? err : ExtractFromOpenZip(zip, inside, destination, asBytes, out);
    }
    const BoundApp* const app = GetBoundApp();
    if (!app || !path.IsWithin(app->path, kIgnoreCase))
        return kNotFoundErr;
    return CodeOf([&] {
        return ExtractFromZipResource(app->refnum, app->path.GetRelativePathFromThisToThat(path, kIgnoreCase), destination, asBytes, out);
    });
}
