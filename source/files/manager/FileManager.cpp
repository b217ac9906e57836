/*
 * Works on files and folders by path: a path becomes a UnixPath, whose error ends the operation
 * early, and the target layer does the work, with CheckedFileCall turning its failures into error
 * codes. Copies are written through a FileReplacement, which puts them in place only after all
 * data has arrived. Moves try to rename first and fall back to a copy followed by deleting the
 * source. The 32-bit information functions convert their record and leave the work to the 64-bit
 * ones. Two services create and destroy the mutexes declared here.
 */
#include "files/manager/FileManager.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThMutex.h"
#include "files/manager/AutoFile.h"
#include "files/manager/FileStream.h"
#include "files/manager/ReplaceFile.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceNames.h"
#include "files/paths/UnixPath.h"
#include "platform/Tasks.h"
#include "text/strings/PString.h"
#include "text/times/TimeManager.h"
#include <algorithm>
#include <cstring>
#include <memory>

namespace {

constexpr QuadChar kUnknownType = MakeQuadChar("????"), kCreator = MakeQuadChar("QRMX");

// Counts the entries of the folder. Returns the file manager's error if it can't be read.
MgErr CountEntries(const char* folder, int64_t* count)
{
    const AutoFolder open(target::opendir(folder));
    if (!open)
        return CheckedFileCall(-1);
    *count = 0;
    // The end of the folder is a successful call with a null name, so err tells afterwards whether
    // the loop ended there or at a failure.
    MgErr err;
    for (const char* name; !(err = CheckedFileCall(target::readdir(open, &name))) && name;)
        ++*count;
    return err;
}

CFInfoRec Wide(const FileInfoRec& info)
{
    // The values are matched by position, so they must follow the order of the fields in
    // CFInfoRec. Arrays can't be initialized from arrays, which is why owner and group are copied
    // separately.
    CFInfoRec wide = {info.type, info.creator, info.permissions, info.size, info.resourceSize, info.created, info.modified,
                      info.isFolder, info.isInvisible, info.locationV, info.locationH, {}, {}};
    std::memcpy(wide.owner, info.owner, sizeof(info.owner));
    std::memcpy(wide.group, info.group, sizeof(info.group));
    return wide;
}

FileInfoRec Narrow(const CFInfoRec& wide)
{
    // A size that doesn't fit is capped instead of wrapped: 3000000000 becomes 2147483647, not a
    // negative number.
    FileInfoRec info = {wide.type, wide.creator, wide.permissions, int32_t(std::min<int64_t>(wide.size, INT32_MAX)), int32_t(wide.resourceSize), wide.created,
                        wide.modified, wide.isFolder, wide.isInvisible, wide.locationV, wide.locationH, {}, {}};
    std::memcpy(info.owner, wide.owner, sizeof(info.owner));
    std::memcpy(info.group, wide.group, sizeof(info.group));
    return info;
}

// A service whose mutex exists while it runs.
class MutexService : public BasicService {
public:
    MutexService(const char* name, std::initializer_list<IServiceObject*> dependencies, ThMutex* mutex)
        : BasicService(name, dependencies), m_mutex(mutex) {}
    MgErr Init() override { return ThMutexCreate(m_mutex, GetName()); }
    MgErr Uninit() override
    {
        ThMutexDestroy(*m_mutex);
        *m_mutex = nullptr;
        return kNoErr;
    }

private:
    ThMutex* m_mutex;
};

ThMutex gFileMgrRights, gUnixUserUtilRights;

}  // namespace

BasicService* UnixUserUtilService()
{
    static MutexService service("UnixUserUtil", {ThMutexService()}, &gUnixUserUtilRights);
    return &service;
}

BasicService* FileManagerService()
{
    struct Service : MutexService {
        using MutexService::MutexService;
        MgErr Init() override
        {
            // Comes before the mutex is created and has no influence on the result, which is that
            // of the mutex alone.
            RemoveLeftReplacements();
            return MutexService::Init();
        }
    };
    static Service service("FileManager", {PathManager_Service::Instance(), UnixUserUtilService(), MemoryManagerService()}, &gFileMgrRights);
    return &service;
}

void UnixUserUtil_GetUserName(int32_t, PStr name) { CToPStr("user", name); }
void UnixUserUtil_GetGroupName(int32_t, PStr name) { CToPStr("group", name); }

FileExistence FExists(OrNull<ConstPath> path)
{
    target::FileStatus status;
    // Any failure counts as nothing there, also a missing permission. What exists and isn't a
    // folder, such as a device, counts as a file.
    if (UnixPath(path).Stat(&status))
        return kNothingThere;
    return status.IsFolder() ? kFolderThere : kFileThere;
}

int32_t FIsSpecialFile(OrNull<ConstPath> path)
{
    target::FileStatus status;
    // Folders count as special here too, since only regular files are excluded.
    return !UnixPath(path).Stat(&status) && !status.IsFile();
}

MgErr FNewDir(DiskPath path, int32_t)
{
    UnixPath text = UnixPath::Fresh(path);
    return text.Error() ? text.Error() : CheckedFileCall(target::mkdir(text));
}

static FileExistence WhatIsThere(const char* path)
{
    target::FileStatus status;
    return target::stat(path, &status) < 0 ? kNothingThere : status.IsFolder() ? kFolderThere : kFileThere;
}

static MgErr MakeFolder(const char* path)
{
    // Creates first and looks only after an error. The other way round, another task could create
    // the folder between the look and the call.
    MgErr err = CheckedFileCall(target::mkdir(path));
    return err && WhatIsThere(path) == kFolderThere ? kNoErr : err;  // another task has just created it
}

MgErr FNewDirAndParents(DiskPath path)
try {
    const UnixPath text(path);
    if (text.Error())
        return text.Error();
    // Clears what the path and its parents have cached, up to but without the root, because the
    // folders made below change what is there.
    for (PathRef folder = *path; folder.Depth() > 0; folder = folder.Parent())
        folder.PurgeCache();
    const std::string whole(text);
    size_t end = whole.size();  // end of the path's part that exists
    FileExistence there = WhatIsThere(whole.c_str());
    // Shortens the path name by name until something exists. If only "/a" exists, "/a/b/c" is
    // tried with end at 6, 4 and 2. The lower limit of 1 keeps the "/" of the root, where the
    // search stops.
    while (there == kNothingThere && end > 1) {
        end = std::max(whole.rfind('/', end - 1), size_t(1));
        there = WhatIsThere(whole.substr(0, end).c_str());
    }
    if (there == kFileThere)
        return kFailureErr;
    // Goes the same way back and creates one folder per round: from 2, end moves to 4 for "/a/b"
    // and to 6 for "/a/b/c". If the whole path existed already, there is no round and the call
    // succeeds.
    while (end < whole.size()) {
        end = std::min(whole.find('/', end + 1), whole.size());
        if (MgErr err = MakeFolder(whole.substr(0, end).c_str()))
            return err;
    }
    return kNoErr;
} catch (const std::bad_alloc&) {
    return kMemErr;
}

MgErr FRemove(DiskPath path)
{
    UnixPath text = UnixPath::Fresh(path);
    target::FileStatus status;
    if (MgErr err = text.Stat(&status))
        return err;
    if (status.IsFolder())
        return CheckedFileCall(target::rmdir(text));
    // Unix decides by the rights of the enclosing folder whether a file may be deleted, so unlink
    // alone wouldn't spare a read-only file.
    if (!(status.mode & target::kModeOwnerWrite))
        return kPermissionErr;
    return CheckedFileCall(target::unlink(text));
}

// How a copy is completed: as a new file, as a new file that is first forced to the disk, or over
// an existing file.
enum CopyEnd { kNothingThereYet, kNothingThereAndSynced, kOverOld };

static MgErr Copy(OrNull<ConstPath> source, OrNull<ConstPath> destination, CopyEnd end)
{
    target::FileStatus status;
    File opened;
    if (const MgErr err = FMOpenRegularFile(&opened, source, kFMReadOnly))
        return err;
    // Takes over the opened stream, so every return below releases it.
    const std::unique_ptr<FileStream> from(opened);
    FileReplacement to(destination);
    MgErr err = to.Error();
    // Asks the open stream and not the path, so the date belongs to the file whose bytes are
    // copied, even if the path leads to another one by now.
    if (!err)
        err = CheckedFileCall(target::fstat(from->Descriptor(), &status));
    if (!err)
        err = CopyRest(from.get(), to.Stream());
    if (!err && end == kNothingThereAndSynced)
        err = to.Stream()->Sync();
    // Leaves without finishing the replacement, so a failed copy doesn't take the destination's
    // place.
    if (err)
        return err;
    to.SetModified(status.modified);
    return end == kOverOld ? to.Finish() : to.FinishAsNew();
}

static MgErr CopyAsNew(ConstPath source, ConstPath destination, CopyEnd end)
{
    // Both paths must be checked before FExists, which reports an invalid path as kNothingThere.
    const UnixPath from(source), to(destination);
    if (const MgErr err = from.Error() ? from.Error() : to.Error())
        return err;
    return FExists(destination) ? kExistsErr : CodeOf([&] { return Copy(source, destination, end); });
}

MgErr FCopy(DiskPath source, DiskPath destination) { return CopyAsNew(source, destination, kNothingThereYet); }
MgErr FCopyOver(DiskPath source, DiskPath destination)
{
    return CodeOf([&] { return Copy(source, destination, kOverOld); });
}

MgErr FMoveOver(DiskPath source, DiskPath destination)
{
    const UnixPath from = UnixPath::Fresh(source), to = UnixPath::Fresh(destination);
    if (const MgErr err = from.Error() ? from.Error() : to.Error())
        return err;
    if (target::replace(from, to) >= 0)
        return kNoErr;
    // A rename can't cross file systems, so only this error leads to a copy. It must be read
    // before another call can change it.
    if (errnoGet() != target::kOtherDisk)
        return CheckedFileCall(-1);
    // If deleting the source fails, the destination stays, unlike in FMove: its old content has
    // been replaced already, and deleting the copy wouldn't bring that back.
    const MgErr err = FCopyOver(source, destination);
    return err ? err : FRemove(source);
}

// Deletes the source after it was copied. If that fails, the copy is deleted instead, so that nothing has
// moved.
static MgErr RemoveMoved(OrNull<ConstPath> source, OrNull<ConstPath> destination)
{
    // The caller gets the error of this deletion. The result of the clean-up is dropped, since it
    // wouldn't explain why the move failed.
    const MgErr err = FRemove(source);
    if (err)
        (void)FRemove(destination);
    return err;
}

MgErr FMove(DiskPath source, DiskPath destination)
{
    const UnixPath from = UnixPath::Fresh(source), to = UnixPath::Fresh(destination);
    if (const MgErr err = from.Error() ? from.Error() : to.Error())
        return err;
    if (target::rename(from, to) >= 0)
        return kNoErr;
    // Tried after any failed rename. If the destination exists, this ends with kExistsErr. The
    // copy is synced because the source is deleted next, and a crash could otherwise lose both.
    const MgErr err = CopyAsNew(source, destination, kNothingThereAndSynced);
    return err ? err : RemoveMoved(source, destination);
}

MgErr FGetInfo(DiskPath path, FileInfoRec* info)
{
    if (!info)
        return kArgErr;
    // Starts from the caller's values, because FGetInfo64 doesn't set resourceSize. That field
    // thus comes back as it was, and after an error the whole record does.
    CFInfoRec wide = Wide(*info);
    MgErr err = FGetInfo64(path, &wide);
    if (!err)
        *info = Narrow(wide);
    return err;
}

MgErr FGetInfoOpt(DiskPath path, CFInfoRec* info, int32_t) { return FGetInfo64(path, info); }

MgErr FGetInfo64(DiskPath path, CFInfoRec* info)
{
    if (!info)
        return kArgErr;
    UnixPath text(path);
    target::FileStatus status;
    if (MgErr err = text.Stat(&status))
        return err;
    int64_t size = status.size;
    if (status.IsFolder())
        if (MgErr err = CountEntries(text, &size))
            return err;
    // Only files are asked for a type. Folders, and files for which HasRezExt gives 0, get the
    // unknown type and the unknown creator.
    QuadChar type = status.IsFolder() ? 0 : HasRezExt(path);
    info->type = type ? type : kUnknownType;
    info->creator = type ? kCreator : kUnknownType;
    info->size = size;
    // The modification date serves as the creation date too.
    info->created = info->modified = TToStd(status.modified);
    info->isFolder = status.IsFolder();
    info->isInvisible = 0;
    info->locationV = info->locationH = 0;
    return FGetAccessRights(path, info->owner, info->group, &info->permissions);
}

MgErr FSetInfo(DiskPath path, FileInfoRec* info)
{
    if (!info)
        return kArgErr;
    CFInfoRec wide = Wide(*info);
    return FSetInfo64(path, &wide);
}

MgErr FSetInfo64(DiskPath path, CFInfoRec* info)
{
    if (!info)
        return kArgErr;
    UnixPath text = UnixPath::Fresh(path);
    // The call sets the access time as well, which gets the same value.
    uint32_t modified = StdToT(info->modified);
    return text.Error() ? text.Error() : CheckedFileCall(target::utime(text, modified, modified));
}

MgErr FGetAccessRights(DiskPath path, PStr owner, PStr group, int32_t* permissions)
{
    if (!owner || !group || !permissions)
        return kArgErr;
    target::FileStatus status;
    // Only the nine permission bits of the mode are returned: 0100644 becomes 0644, which is 420.
    if (MgErr err = UnixPath(path).Stat(&status))
        return err;
    *permissions = int32_t(status.mode & 0777);
    UnixUserUtil_GetUserName(0, owner);
    UnixUserUtil_GetGroupName(0, group);
    return kNoErr;
}

MgErr FSetAccessRights(DiskPath path, ConstPStr, ConstPStr, int32_t) { return FIsAbsPath(path) ? kNoErr : kArgErr; }
int32_t FGetDefPerm(int32_t permissions) { return permissions; }

LStrHandle FGetDefGroup(OrNull<LStrHandle> group)
{
    // A null group is replaced only in this function's own parameter, so the caller must go on
    // with the returned handle.
    if (DSSetHandleSizeOrNewHandle(&group, kLStrHeader))
        return nullptr;
    (*group)->cnt = 0;
    return group;
}

MgErr FIsShortcut(DiskPath path, Bool32* isShortcut)
{
    if (!FIsAbsPath(path)) {
        DBG_REPORT(kDWarnInternal, "FIsShortcut: relative path passed in!");
        return kArgErr;
    }
    if (!isShortcut) {
        DBG_REPORT(kDWarnInternal, "FIsShortcut: NULL isShortcut passed in!");
        return kArgErr;
    }
    *isShortcut = 0;
    return kNoErr;
}

MgErr FGetCanonicalPath(DiskPath path, Path* resolved)
{
    if (!FIsAbsPath(path)) {
        DBG_REPORT(kDWarnInternal, "FGetCanonicalPath: relative path passed in!");
        return kArgErr;
    }
    if (!resolved) {
        DBG_REPORT(kDWarnInternal, "FGetCanonicalPath: NULL resolvedPath passed in!");
        return kArgErr;
    }
    // The root has no names that could be resolved, so it is copied as it is.
    if (path->Depth() == 0)
        return path->CopyToPath(resolved);
    // The old value of *resolved is passed in as the destination, so it must be a path or null on
    // entry. It is replaced only after success.
    Path made = FMakeCanonicalPath(*resolved, path);
    if (!made)
        return kArgErr;
    *resolved = made;
    return kNoErr;
}

Path FMakeCanonicalPath(OrNull<Path> destination, DiskPath path)
{
    const UnixPath text(path);
    const std::string location = text.Error() ? "" : target::location(text);
    return location.empty() || FFileSystemCStrToPath(location.c_str(), &destination) ? nullptr : destination;
}

bool FCorrectCase(Path pathInOut)
{
    const UnixPath text(pathInOut);
    const std::string onDisk = text.Error() ? "" : target::spelling(text);
    // Reports a change only if the spelling on the disk differs and could also be turned back into
    // a path.
    return !onDisk.empty() && onDisk != static_cast<const char*>(text) && !FFileSystemCStrToPath(onDisk.c_str(), &pathInOut);
}

FileId FGetFileId(OrNull<ConstPath> path)
{
    target::FileStatus status;
    // All paths that lead nowhere share the id {}, so equal ids mean the same file only if they
    // differ from {}.
    return UnixPath::Fresh(path).Stat(&status) ? FileId{} : FileId{status.disk, status.id};
}

MgErr FileNameChk(ConstPStr name, int32_t, int32_t, uint8_t* out)
{
    *out = 0;
    // The first byte of a Pascal string is its length, so the only names refused are those without
    // characters.
    return name[0] ? kNoErr : kMemErr;
}

int32_t FFindMatchCh(const uint8_t* text, int32_t* indexInOut, int32_t length)
{
    // strchr also finds the zero that ends its text, so a zero byte is looked up as "x", which
    // isn't in the list. In "ab*c" the index stops at 2. Without a match it ends at length, and
    // the result is 0.
    while (*indexInOut < length && !std::strchr("*?\\", text[*indexInOut] ? text[*indexInOut] : 'x'))
        ++*indexInOut;
    return *indexInOut < length;
}
