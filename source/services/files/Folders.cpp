/*
 * Lists, creates, deletes, copies and moves folders, and copies and moves single files. Listing
 * collects packed names and their types in a Listing, then sorts them into two string arrays.
 * Deleting and transferring walk a folder tree with a growing list of paths, in which a folder
 * comes before those inside it, so that going through the list backwards removes inner folders
 * first. A Transfer settles the final target, refuses a folder that would receive its own copy,
 * and remembers where an error occurred. Failures that are thrown on the way become error codes in
 * the public functions, through CodeOf.
 */
#include "services/files/Folders.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/ThEvent.h"
#include "files/manager/FListDir.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/UnixPath.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/ArchiveDirectory.h"
#include "platform/Tasks.h"
#include "services/files/Datalogs.h"
#include "text/strings/StringUtils.h"

// -- Listing

namespace {

// `names` holds an int32 count followed by packed Pascal strings, and `types` has the entry for
// the same index. Either handle can be null if memory ran out, so test both before use.
struct Listing {
    // Cleared, so that the count starts at 0 and the list is valid while empty.
    AutoDSHandle<UHandle> names{DSNewHClr(sizeof(int32_t))};
    AutoDSHandle<ListedType**> types{reinterpret_cast<ListedType**>(DSNewHandle(0))};
};

// Opens archives itself instead of using those that the main thread keeps open, since any thread may list a folder.
MgErr ListArchive(ConstPath path, OrNull<ConstPStr> pattern, const Listing& listing)
{
    int32_t refnum;
    // Whatever the reason for the failure, a file that can't be opened as an archive is reported
    // as not being one.
    if (ROpenFile(path, kFMReadOnly, &refnum, nullptr, nullptr))
        return kNotResourceFileErr;
    const MgErr err = ArchiveDirList(refnum, reinterpret_cast<CPStrHandle>(listing.names.Get()), nullptr, listing.types, kOrderByName, 0, pattern);
    RCloseFile(refnum);
    return err == kArgErr || err == kResourceNotFoundErr ? kNotResourceFileErr : err;
}

// Fills a string array whose size isn't known beforehand. With a null array, names are dropped, so
// callers needn't test which lists are wanted. Errors are thrown.
class NameList {
public:
    explicit NameList(LStrArrayHandle* names) : m_names(names) {}
    void Add(std::string_view name)
    {
        if (!m_names)
            return;
        // The room grows from 0 to 16, 48, 112 and so on, which keeps the number of resizes small
        // for large folders.
        if (m_count == m_room)
            OrThrow(LStrArrayResize(m_names, m_room = 2 * m_room + 16));
        OrThrow(SetLStrHandleText(&(**m_names)->elements[m_count++], name.data(), int32_t(name.size())));
    }
    // Cuts off the unused room. Without this call, an array of 17 names would keep 48 elements.
    void Finish() { OrThrow(m_names ? LStrArrayResize(m_names, m_count) : kNoErr); }

private:
    LStrArrayHandle* m_names;
    int32_t m_count = 0, m_room = 0;
};

}  // namespace

static bool IsDatalogOf(const TDR& type, OrNull<ConstPath> folder, std::string_view name)
{
    PathRef path(folder);
    File file = nullptr;
    // A file that can't be opened counts as no match, so one unreadable file doesn't make the
    // whole listing fail.
    if (path.TryAppend(name) || FMOpenRegularFile(&file, &path, kFMReadOnly))
        return false;
    RecordFormat records{type};
    bool isOld;
    // CodeOf catches what the check throws, so the file is closed below in either case.
    const MgErr err = CodeOf([&] { return CheckDatalogFile(file, nullptr, &records, &isOld); });
    FMClose(file);
    return !err;
}

static MgErr ListFolderInto(ConstPath folder, OrNull<LStrHandle> pattern, const TDR& type, OrNull<LStrArrayHandle*> files,
                            OrNull<LStrArrayHandle*> folders)
{
    if (!FIsAbsPath(folder))
        return folder ? kNotAbsolutePathErr : kNotFoundErr;
    const FileExistence existence = FExists(folder);
    if (existence == kNothingThere)
        return kNotFoundErr;
    // Room for a Pascal string: a length byte and up to 255 characters.
    uint8_t patternText[256] = {};
    if (pattern)
        LToPStr(*pattern, patternText);
    // An empty pattern becomes null, like a missing one, and then doesn't restrict the names.
    const ConstPStr wanted = patternText[0] ? patternText : nullptr;
    const Listing listing;
    if (!listing.names || !listing.types)
        return kMemErr;
    // Something that exists but isn't a folder is tried as an archive.
    if (const MgErr err = existence == kFolderThere ? FListDirPat(folder, listing.names, listing.types, 0, wanted) : ListArchive(folder, wanted, listing))
        return err;
    NameList fileNames(files), folderNames(folders);
    // Points into the handle's own block, so `names` must not be resized during the loop. Each
    // step skips the length byte and the text: 4 bytes for a name of 3 characters.
    ConstPStr name = *listing.names.Get() + sizeof(int32_t);
    const int32_t count = *reinterpret_cast<int32_t*>(*listing.names.Get());
    for (int32_t i = 0; i < count; name += 1 + name[0], i++) {
        const std::string_view text(reinterpret_cast<const char*>(name + 1), name[0]);
        // An entry without the file flag counts as a folder. The record type filters files only,
        // and each file is opened for that test.
        if (!((*listing.types.Get())[i].flags & kListedFile))
            folderNames.Add(text);
        else if (!type || IsDatalogOf(type, folder, text))
            fileNames.Add(text);
    }
    fileNames.Finish();
    folderNames.Finish();
    return kNoErr;
}

MgErr FPListFolder(ConstPath folder, OrNull<LStrHandle> pattern, OrNull<const DSTM*> map, int32_t recordTypeIndex, OrNull<LStrArrayHandle*> files,
                   OrNull<LStrArrayHandle*> folders)
{
    const MgErr err = CodeOf([&] { return ListFolderInto(folder, pattern, TypeAt(map, recordTypeIndex), files, folders); });
    // An error may come after some names were added, so both arrays are emptied rather than left
    // half filled. A failure to do so is ignored, as `err` is returned already.
    for (LStrArrayHandle* const names : {files, folders})
        if (err && names)
            (void)LStrArrayResize(names, 0);
    return err;
}

// -- Making and deleting

MgErr FPCreateFolder(ConstPath path)
{
    if (const MgErr err = CheckPath(path))
        return err;
    // The plain call comes first, so an existing folder gives kExistsErr. After other errors, a
    // second attempt makes the parents as well: for "/a/b/c" where only "/a" exists, it also makes
    // "/a/b".
    const MgErr err = FNewDir(path, FGetDefPerm(0777));
    return !err || err == kExistsErr ? err : FNewDirAndParents(path);
}

// Folders can be nested deeper than the small stacks of the program threads allow, so none of these functions is recursive.
using PathList = std::vector<PathRef>;

static bool IsLink(const PathRef& path) { return target::isLink(UnixPath(&path)); }

static MgErr DeleteOrNote(const PathRef& path, bool isFile, PathList* folders)
{
    // Tested before the kind of the entry, so that a link to a folder is unlinked here and its
    // contents are never noted for deletion.
    if (IsLink(path))  // a link's target, if there is any, isn't part of the folder
        return CheckedFileCall(target::unlink(UnixPath::Fresh(&path)));
    if (isFile)
        return FRemove(&path);
    // A folder must be empty before it can be removed, so it is only noted here; DeleteAll empties
    // and removes it later.
    folders->push_back(path);
    return kNoErr;
}

static MgErr DeleteContents(const PathRef& folder, bool recursive, PathList* folders)
{
    std::vector<FolderEntry> entries;
    const MgErr err = ListFolder(&folder, 0, &entries);
    // An unreadable folder is left to the later FRemove. DeleteAll doesn't remove a link, so no
    // later call would report the error, and it is returned at once.
    if (err)
        return err == kPermissionErr && !IsLink(folder) ? kNoErr : err;  // whether the folder is empty shows when it is deleted
    // Checked before anything is deleted, so without `recursive` a folder that isn't empty stays
    // whole.
    if (!entries.empty() && !recursive)
        return kIOErr;
    for (const FolderEntry& entry : entries) {
        PathRef inside = folder;
        inside.Append(entry.name);
        if (const MgErr err = DeleteOrNote(inside, entry.flags & kListedFile, folders))
            return err;
    }
    return kNoErr;
}

// If the path itself is a link to a folder, such as "/tmp", the folder's contents are deleted and the link remains.
static MgErr DeleteAll(const PathRef& path, bool recursive)
{
    if (!path.IsDirectory())
        return FRemove(&path);
    const bool isLink = IsLink(path);
    PathList folders = {path};  // each folder comes before the folders in it
    MgErr err = kNoErr;
    // The list grows while the loop runs, hence the index. The folder is passed as a copy, because
    // adding to the vector may move the element it came from.
    for (size_t i = 0; i < folders.size() && !err; i++)
        err = DeleteContents(PathRef(folders[i]), recursive, &folders);
    // Reached only if the folder behind the link is empty; otherwise DeleteContents has already
    // returned an error.
    if (!err && isLink && !recursive)
        return kPermissionErr;  // only an empty folder may be deleted
    // Backwards, so "/a/b/c" goes before "/a/b" and "/a". `isLink` counts as 1 here, which leaves
    // the first entry, the link itself, in place.
    for (; !err && folders.size() > isLink; folders.pop_back())
        err = FRemove(&folders.back());
    return err;
}

MgErr FPDeleteWithContents(ConstPath path, Bool32 recursive)
{
    const MgErr err = CheckPath(path);
    return err ? err : CodeOf([&] { return DeleteAll(*path, recursive); });
}

// -- Copying and moving

namespace {

using FileCall = MgErr (*)(ConstPath source, ConstPath target);
// `asNew` is used when the target doesn't exist, `over` when it replaces a file.
struct HowToTransfer {
    FileCall asNew, over;
};
// Transfer recognizes a move by the address of kMoving, and it keeps a reference. Pass these
// constants themselves, not copies of them.
constexpr HowToTransfer kCopying = {FCopy, FCopyOver}, kMoving = {FMove, FMoveOver};

// Carries out one copy or move. Copy and Move settle the target with FindTarget and then handle a
// single file or a whole folder. Errors pass through Fail where they arise, and outer methods
// return them unchanged, so that the recorded place remains the innermost one.
class Transfer {
public:
    Transfer(const HowToTransfer& how, bool overwrite) : m_how(how), m_overwrite(overwrite) {}

    MgErr Copy(const PathRef& source, PathRef* target);
    MgErr Move(const PathRef& source, PathRef* target);
    // Without an error this does nothing but return kNoErr, so results can be passed through it
    // unconditionally.
    MgErr Fail(MgErr err, const PathRef& where)
    {
        if (err)
            m_failed = where;
        return err;
    }
    const PathRef& Failed() const { return m_failed; }

private:
    MgErr Patiently(FileCall call, const PathRef& source, const PathRef& target);
    MgErr File(const PathRef& source, const PathRef& target);
    MgErr Contents(const PathRef& source, const PathRef& target, PathList* folders);
    MgErr Folder(const PathRef& source, const PathRef& target, PathList* folders);
    MgErr MoveFolder(const PathRef& source, const PathRef& target);
    MgErr CopyLinked(const PathRef& link, const PathRef& target);
    MgErr FindTarget(const PathRef& source, PathRef* target, bool* isFolder);

    const HowToTransfer& m_how;
    const bool m_overwrite;
    PathRef m_failed;  // where the first error occurred
};

MgErr Transfer::Patiently(FileCall call, const PathRef& source, const PathRef& target)
{
    // Makes up to four calls with three pauses between them. Only kPermissionErr is worth waiting
    // for; other results return at once.
    for (int32_t attempt = 0;; attempt++) {
        const MgErr err = call(&source, &target);
        if (err != kPermissionErr || attempt == 3)
            return err;
        ThSleep(2);  // another program may be about to close the file
    }
}

MgErr Transfer::File(const PathRef& source, const PathRef& target)
{
    if (!target.Exists())
        return Fail(Patiently(m_how.asNew, source, target), target);
    // Needed even though FindTarget has checked the top target: inside a folder, each file meets
    // its own target here.
    if (!m_overwrite)
        return Fail(kExistsErr, target);
    ::File probe = nullptr;  // files that can't be written are not deleted
    if (const MgErr err = FMOpen(&probe, &target, kFMReadWrite, kFMDenyNone))
        return Fail(err, target);
    FMClose(probe);
    return Fail(Patiently(m_how.over, source, target), target);
}

// Climbs from `path` through its parents and compares file ids instead of names, so different
// spellings of the same folder are recognized. It stops at depth 0 without comparing it.
static bool IsWithin(const PathRef& path, const FileId& folder)
{
    for (PathRef at = path; at.Depth() > 0; at = at.Parent())
        if (FGetFileId(&at) == folder)
            return true;
    return false;
}

// Returns true if the target lies in the folder that is copied: the copy would be copied again, until the disk is full. Links may lead into
// the folder, too, or back to a folder above.
static bool HoldsItsCopy(const PathRef& folder, const PathRef& target)
{
    const FileId id = FGetFileId(&folder);
    PathRef place;
    Path located = &place;
    // Links in the target are resolved first, since the climb through its parents only sees the
    // names in the path.
    OrThrow(FGetCanonicalPath(&target, &located));
    // The first test finds a copy of "/a" to "/a/b/c". The second is for links: "/a/b/link" that
    // leads to "/a" has the id of "/a", which is above "/a/b", so following it would never end.
    return IsWithin(place, id) || IsWithin(folder.Parent(), id);
}

// Copies the files of a folder. The folders in it are added to `folders`, each followed by its target.
MgErr Transfer::Contents(const PathRef& source, const PathRef& target, PathList* folders)
{
    std::vector<FolderEntry> entries;
    CFInfoRec info;
    MgErr err = FGetInfo64(&source, &info);
    if (!err)
        err = ListFolder(&source, 0, &entries);
    if (err)
        return Fail(err, source);
    // The target folder must exist before files are put into it, and takes over the permissions of
    // the source. An existing folder is accepted only when overwriting, and the contents are then
    // merged.
    err = FNewDir(&target, info.permissions);
    if (err && !(err == kExistsErr && m_overwrite && target.IsDirectory()))
        return Fail(err, target);
    for (const FolderEntry& entry : entries) {
        PathRef from = source, to = target;
        from.Append(entry.name);
        to.Append(entry.name);
        const bool isFile = entry.flags & kListedFile;
        const bool isLink = !isFile && IsLink(from);
        // Copy and Move test the top folder, but a link inside it can lead elsewhere and needs its
        // own test.
        if (isLink && HoldsItsCopy(from, target))
            return Fail(kArgErr, from);
        // In a move, a linked folder must not enter the list, or its files would be moved out of a
        // place that doesn't belong to the source. CopyLinked handles it at once. In a copy, it is
        // listed like other folders.
        if (!isFile && !(&m_how == &kMoving && isLink))
            folders->insert(folders->end(), {from, to});
        else if (const MgErr err = isFile ? File(from, to) : CopyLinked(from, to))
            return err;
    }
    return kNoErr;
}

MgErr Transfer::Folder(const PathRef& source, const PathRef& target, PathList* folders)
{
    *folders = {source, target};
    // Sources stand at even indexes, each with its target behind it. Contents may add pairs and so
    // move the elements, hence the copies. The complete list is left to the caller, and MoveFolder
    // uses it for deleting.
    for (size_t i = 0; i < folders->size(); i += 2)
        if (const MgErr err = Contents(PathRef((*folders)[i]), PathRef((*folders)[i + 1]), folders))
            return err;
    return kNoErr;
}

// The target of a link doesn't belong to the folder: when moving, only the link is deleted.
MgErr Transfer::CopyLinked(const PathRef& link, const PathRef& target)
{
    // A separate Transfer that copies, so the files behind the link stay where they are. It puts
    // further links into its own list and never comes back here, so the calls don't nest deeper.
    Transfer copy(kCopying, m_overwrite);
    PathList folders;
    if (const MgErr err = copy.Folder(link, target, &folders))
        return Fail(err, copy.m_failed);
    // The link goes last: if the copy fails, it is still there.
    return Fail(CheckedFileCall(target::unlink(UnixPath::Fresh(&link))), link);
}

// Moves the folder file by file if it can't be renamed. Files that are added to the old folders meanwhile remain there, and are reported as
// an error.
MgErr Transfer::MoveFolder(const PathRef& source, const PathRef& target)
{
    if (!target.Exists()) {
        // Renaming moves the whole tree in one step. It is tried only without an existing target,
        // whose contents would have to be merged.
        if (target::rename(UnixPath::Fresh(&source), UnixPath::Fresh(&target)) >= 0)
            return kNoErr;
        // Only a target on another disk leads to the slow way. No call may come between the rename
        // and this test, as it could change errno.
        if (errnoGet() != target::kOtherDisk)
            return Fail(CheckedFileCall(-1), target);
    }
    PathList folders;
    MgErr err = Folder(source, target, &folders);
    // Removes the sources from the last pair to the first, so inner folders go before outer ones.
    // This starts only after all contents were transferred without an error.
    for (; !err && !folders.empty(); folders.resize(folders.size() - 2))
        err = Fail(FRemove(&folders[folders.size() - 2]), folders[folders.size() - 2]);
    return err;
}

MgErr Transfer::FindTarget(const PathRef& source, PathRef* target, bool* isFolder)
{
    CFInfoRec info;
    if (const MgErr err = FGetInfo64(&source, &info))
        return Fail(err, source);
    *isFolder = info.isFolder;
    // Paths can be equal for FPathEqual although their last names differ. A move accepts that, as
    // it then changes the name; a copy would have itself as its target.
    if (FPathEqual(&source, target))
        return Fail(&m_how == &kMoving && source.Name() != target->Name() ? kNoErr : kExistsErr, *target);
    if (!target->Exists())
        return Fail(target->Parent().IsDirectory() ? kNoErr : kArgErr, *target);
    // An existing folder as the target means "into it": moving "/a/f" to "/b" gives "/b/f". The
    // caller's path is changed, so it ends up as the real target.
    if (target->IsDirectory())
        target->Append(source.Name());
    // Tests the extended path, where something of that name may exist already.
    return Fail(target->Exists() && !m_overwrite ? kExistsErr : kNoErr, *target);
}

MgErr Transfer::Copy(const PathRef& source, PathRef* target)
{
    bool isFolder;
    if (const MgErr err = FindTarget(source, target, &isFolder))
        return err;
    // Stops a file from being copied over itself, for instance through a link.
    if (FGetFileId(&source) == FGetFileId(target))  // both paths lead to the same file
        return Fail(kExistsErr, *target);
    if (!isFolder)
        return File(source, *target);
    PathList folders;
    return HoldsItsCopy(source, *target) ? Fail(kArgErr, *target) : Folder(source, *target, &folders);
}

MgErr Transfer::Move(const PathRef& source, PathRef* target)
{
    bool isFolder;
    if (const MgErr err = FindTarget(source, target, &isFolder))
        return err;
    // Under another name, the same file is simply renamed with FMove, without the steps for
    // overwriting.
    if (FGetFileId(&source) == FGetFileId(target))  // both paths lead to the same file
        return Fail(source.Name() == target->Name() ? kExistsErr : FMove(&source, target), *target);
    if (!isFolder)
        return File(source, *target);
    // This comes before MoveFolder, since moving file by file would otherwise fill the folder that
    // is being read.
    return HoldsItsCopy(source, *target) ? Fail(kArgErr, *target) : MoveFolder(source, *target);
}

}  // namespace

using TransferPath = MgErr (Transfer::*)(const PathRef& source, PathRef* target);

static MgErr CopyOrMovePath(TransferPath run, Transfer transfer, ConstPath source, ConstPath target, OrNull<Path> result,
                            OrNull<Path> errorPath)
{
    PathRef to(target);
    // `to` is changed by the call and read afterwards, so it lives outside. An exception ends up
    // in `err` as well.
    const MgErr err = CodeOf([&] {
        const MgErr sourceErr = transfer.Fail(CheckPath(source), PathRef(source));
        const MgErr err = sourceErr ? sourceErr : transfer.Fail(FIsAbsPath(target) ? kNoErr : kNotAbsolutePathErr, to);
        return err ? err : (transfer.*run)(PathRef(source), &to);
    });
    // Receives the path that was really used, including a name that FindTarget appended. After an
    // error it is empty.
    if (result)
        *result = err ? PathRef() : to;
    // Written only after an error; on success the caller's path keeps its value.
    if (errorPath && err)
        *errorPath = transfer.Failed();
    return err;
}

MgErr FPCopy(ConstPath source, ConstPath target, OrNull<Path> result, Bool32 overwrite, OrNull<Path> errorPath)
{
    return CopyOrMovePath(&Transfer::Copy, Transfer(kCopying, overwrite), source, target, result, errorPath);
}

MgErr FPMove(ConstPath source, ConstPath target, OrNull<Path> result, Bool32 overwrite, OrNull<Path> errorPath)
{
    return CopyOrMovePath(&Transfer::Move, Transfer(kMoving, overwrite), source, target, result, errorPath);
}
