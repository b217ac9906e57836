// Files and folders of the target, by their paths. Nothing here throws, and any thread may call.
//
// A path must be absolute, else kArgErr. An element whose name holds "/" or a zero byte could reach another
// file: kArgErr too. What the file system refuses gives its code: kNotFoundErr, kPermissionErr, kDiskFullErr,
// kExistsErr, kTooManyFilesErr or, for the rest, kIOErr. There are no owners, groups or locks.
#pragma once
#include "core/ServiceRegistry.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"

// Unix's bits, as 0666. Never read: what is made gets those that the system gives.
using FilePermissions = int32_t;

// Where a file or folder lies on the disk: an absolute path. Others get an error.
using DiskPath = ConstPath;

class FileStream;
using File = FileStream*;  // closed with FMClose by whoever opened it

enum FileOpenMode : int32_t { kFMReadWrite = 0, kFMReadOnly = 1, kFMWriteOnly = 2, kFMTruncate = 3 };
enum FileDenyMode : int32_t { kFMDenyAll = 0, kFMDenyWrite = 1, kFMDenyNone = 2 };  // none has an effect here
enum FileSeekMode : int32_t { kFMFromStart = 1, kFMFromEnd = 2, kFMFromCurrent = 3 };
enum FileExistence : int32_t { kNothingThere = 0, kFileThere = 1, kFolderThere = 2 };

// Dates count seconds since 1904. External code uses this record.
struct FileInfoRec {
    QuadChar type, creator;
    int32_t permissions;
    int32_t size;  // bytes of a file, at most INT32_MAX; entries of a folder
    int32_t resourceSize;
    uint32_t created, modified;
    int32_t isFolder, isInvisible;
    int16_t locationV, locationH;
    uint8_t owner[256], group[256];
};
static_assert(sizeof(FileInfoRec) == 552);

struct CFInfoRec {
    QuadChar type, creator;
    int32_t permissions;
    int64_t size;
    int64_t resourceSize;
    uint32_t created, modified;
    int32_t isFolder, isInvisible;
    int16_t locationV, locationH;
    uint8_t owner[256], group[256];
};

extern "C" {  // external code calls these by name

// -- Streams. *file is null after a failure.
[[nodiscard]] MgErr FMOpen(File* file, DiskPath path, FileOpenMode openMode, FileDenyMode denyMode);
// The first fails when the file exists, the second empties it.
[[nodiscard]] MgErr FCreate(File* file, DiskPath path, FilePermissions permissions, FileOpenMode openMode, FileDenyMode denyMode,
                            OrNull<ConstPStr> group);
[[nodiscard]] MgErr FCreateAlways(File* file, DiskPath path, FilePermissions permissions, FileOpenMode openMode, FileDenyMode denyMode,
                                  OrNull<ConstPStr> group);
MgErr FMClose(File file);  // kIOErr: not all that was written has reached the file
// kEndOfFileErr: there were fewer bytes; *actual, which may be null, always tells how many were moved. Small pieces reach the file
// later, at the latest when it is closed; whoever reads them by the same stream finds them at once.
[[nodiscard]] MgErr FMRead(File file, int32_t count, OrNull<int32_t*> actual, void* buffer);
[[nodiscard]] MgErr FMWrite(File file, int32_t count, OrNull<int32_t*> actual, const void* buffer);
OUTSIDE_API [[nodiscard]] MgErr FWriteNewline(File file);
OUTSIDE_API int32_t FPrintf(File file, const char* format, ...);  // as SPrintf; the length, or -1 when not all was written
[[nodiscard]] MgErr FFlush(File file);                // all the way to the disk
// A target outside the file gives kEndOfFileErr and goes to its nearest end.
[[nodiscard]] MgErr FMSeek(File file, int32_t distance, FileSeekMode mode);
[[nodiscard]] MgErr FMSeek64(File file, int64_t distance, FileSeekMode mode);
// Places and sizes that 32 bits can't tell are kIOErr.
[[nodiscard]] MgErr FMTell(File file, int32_t* position);
[[nodiscard]] MgErr FMTell64(File file, int64_t* position);
[[nodiscard]] MgErr FGetEOF(File file, int32_t* size);
[[nodiscard]] MgErr FGetEOF64(File file, int64_t* size);
[[nodiscard]] MgErr FSetEOF(File file, int32_t size);  // new bytes are zero
[[nodiscard]] MgErr FSetEOF64(File file, int64_t size);
OUTSIDE_API MgErr FLockOrUnlockRange(File file, ...);  // the rest isn't read: nothing is locked here
[[nodiscard]] MgErr FGetModDate(OrNull<DiskPath> path, OrNull<File> file, uint32_t* date, OrNull<Bool32*> locked);  // one of path and file is needed

// -- Files and folders
FileExistence FExists(OrNull<ConstPath> path);  // nothing for a path that cannot be
int32_t FIsSpecialFile(OrNull<ConstPath> path);  // 1: something that is no regular file
[[nodiscard]] MgErr FNewDir(DiskPath path, FilePermissions permissions);
[[nodiscard]] MgErr FNewDirAndParents(DiskPath path);  // kFailureErr: a file is in the way
[[nodiscard]] MgErr FRemove(DiskPath path);             // a folder must be empty, a file not read-only
// Neither replaces anything: kExistsErr. A copy that fails leaves nothing behind.
[[nodiscard]] MgErr FCopy(DiskPath source, DiskPath destination);
[[nodiscard]] MgErr FMove(DiskPath source, DiskPath destination);
[[nodiscard]] MgErr FGetInfo(DiskPath path, FileInfoRec* info);
[[nodiscard]] MgErr FGetInfo64(DiskPath path, CFInfoRec* info);
[[nodiscard]] MgErr FGetInfoOpt(DiskPath path, CFInfoRec* info, int32_t unused);
OUTSIDE_API [[nodiscard]] MgErr FSetInfo(DiskPath path, FileInfoRec* info);  // only the modification date can be set
[[nodiscard]] MgErr FSetInfo64(DiskPath path, CFInfoRec* info);
[[nodiscard]] MgErr FGetAccessRights(DiskPath path, PStr owner, PStr group, int32_t* permissions);
MgErr FSetAccessRights(DiskPath path, ConstPStr ownerOrNone, ConstPStr groupOrNone, FilePermissions permissions);
int32_t FGetDefPerm(int32_t permissions);
OUTSIDE_API LStrHandle FGetDefGroup(OrNull<LStrHandle> group);  // empty; null makes a new one
MgErr FIsShortcut(DiskPath path, Bool32* isShortcut);
[[nodiscard]] MgErr FGetCanonicalPath(DiskPath path, Path* resolved);
Path FMakeCanonicalPath(OrNull<Path> destination, DiskPath path);  // null when the text does not parse
OUTSIDE_API MgErr FileNameChk(ConstPStr name, int32_t unused, int32_t unused2, uint8_t* out);
OUTSIDE_API int32_t FFindMatchCh(const uint8_t* text, int32_t* indexInOut, int32_t length);  // 1: at "*", "?" or a backslash
void UnixUserUtil_GetUserName(int32_t unused, PStr name);
void UnixUserUtil_GetGroupName(int32_t unused, PStr name);

// The folder at which the path's file system begins. *volume may be null, or the path itself.
[[nodiscard]] MgErr FMGetVolPath(DiskPath path, Path* volume);

}  // extern "C"

// Of files. The old one stays until the new one is whole.
[[nodiscard]] MgErr FCopyOver(DiskPath source, DiskPath destination);
[[nodiscard]] MgErr FMoveOver(DiskPath source, DiskPath destination);

// kIOErr for whatever is no regular file: opening a device may have effects, and a pipe may wait for ever.
[[nodiscard]] MgErr FMOpenRegularFile(File* file, DiskPath path, FileOpenMode openMode);
bool FCorrectCase(Path pathInOut);     // gives its names the letters that they have on the disk; false: nothing changed
struct FileId {
    uint64_t disk, file;
    bool operator==(const FileId&) const = default;
};
FileId FGetFileId(OrNull<ConstPath> path);  // the same for all paths that lead to one file or folder; {}: they lead nowhere

BasicService* FileManagerService();
BasicService* UnixUserUtilService();
