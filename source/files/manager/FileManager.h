// Files and folders of the target, by path. These functions never throw, and any thread may call them.
//
// They return kArgErr if the path isn't absolute, or if a name in it holds "/" or a zero byte, which could lead to
// another file. Errors of the file system become kNotFoundErr, kPermissionErr, kDiskFullErr, kExistsErr,
// kTooManyFilesErr or, for all others, kIOErr. The engine knows no owners, groups or locks.
#pragma once
#include "core/ServiceRegistry.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"

// Absolute path of a file or folder. Functions return an error for any other path.
using DiskPath = ConstPath;

class FileStream;
using File = FileStream*;  // whoever opens a file closes it, with FMClose

enum FileOpenMode : int32_t { kFMReadWrite = 0, kFMReadOnly = 1, kFMWriteOnly = 2, kFMTruncate = 3 };
constexpr int32_t kFMUnbuffered = 4;  // programs can add this to the mode. They then read and write whole sectors
constexpr bool IsOpenMode(FileOpenMode mode) { return mode >= kFMReadWrite && mode <= kFMTruncate + kFMUnbuffered; }
constexpr FileOpenMode PlainMode(FileOpenMode mode) { return FileOpenMode(mode & 3); }  // one of the four above
enum FileDenyMode : int32_t { kFMDenyAll = 0, kFMDenyWrite = 1, kFMDenyNone = 2 };  // accepted, but without effect
enum FileSeekMode : int32_t { kFMFromStart = 1, kFMFromEnd = 2, kFMFromCurrent = 3 };
enum FileExistence : int32_t { kNothingThere = 0, kFileThere = 1, kFolderThere = 2 };

// Information about a file or folder. Dates are in seconds since 1904. External code uses this record, so its
// layout is fixed.
struct FileInfoRec {
    QuadChar type, creator;
    int32_t permissions;
    int32_t size;  // for a file its bytes, at most INT32_MAX; for a folder the number of entries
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
// If the file exists, FCreate fails and FCreateAlways empties it. Permissions are ignored, also by FNewDir: new
// files and folders get the system's default permissions.
[[nodiscard]] MgErr FCreate(File* file, DiskPath path, int32_t permissions, FileOpenMode openMode, FileDenyMode denyMode,
                            OrNull<ConstPStr> group);
[[nodiscard]] MgErr FCreateAlways(File* file, DiskPath path, int32_t permissions, FileOpenMode openMode, FileDenyMode denyMode,
                                  OrNull<ConstPStr> group);
MgErr FMClose(File file);  // returns kIOErr if some of the written data didn't reach the file
// Read or write count bytes. *actual, which may be null, always receives the number of bytes moved. Return
// kEndOfFileErr if there were fewer bytes.
// Small pieces are buffered and reach the file when it is closed at the latest. Reading by the same stream sees
// them at once.
[[nodiscard]] MgErr FMRead(File file, int32_t count, OrNull<int32_t*> actual, void* buffer);
[[nodiscard]] MgErr FMWrite(File file, int32_t count, OrNull<int32_t*> actual, const void* buffer);
OUTSIDE_API [[nodiscard]] MgErr FWriteNewline(File file);
// Formats like SPrintf. Returns the length, or -1 if not everything was written.
OUTSIDE_API int32_t FPrintf(File file, const char* format, ...);
[[nodiscard]] MgErr FFlush(File file);                // writes everything to the disk itself
// Return kEndOfFileErr if the new position lies outside the file, and move to the nearest end of the file.
[[nodiscard]] MgErr FMSeek(File file, int32_t distance, FileSeekMode mode);
[[nodiscard]] MgErr FMSeek64(File file, int64_t distance, FileSeekMode mode);
// Positions and sizes. The 32-bit functions return kIOErr if the value doesn't fit.
[[nodiscard]] MgErr FMTell(File file, int32_t* position);
[[nodiscard]] MgErr FMTell64(File file, int64_t* position);
[[nodiscard]] MgErr FGetEOF(File file, int32_t* size);
[[nodiscard]] MgErr FGetEOF64(File file, int64_t* size);
[[nodiscard]] MgErr FSetEOF(File file, int32_t size);  // added bytes are zero
[[nodiscard]] MgErr FSetEOF64(File file, int64_t size);
OUTSIDE_API MgErr FLockOrUnlockRange(File file, ...);  // does nothing, since files can't be locked here; further arguments are ignored
// Needs either a path or a file.
[[nodiscard]] MgErr FGetModDate(OrNull<DiskPath> path, OrNull<File> file, uint32_t* date, OrNull<Bool32*> locked);

// -- Files and folders
FileExistence FExists(OrNull<ConstPath> path);  // returns kNothingThere for an invalid path
int32_t FIsSpecialFile(OrNull<ConstPath> path);  // returns 1 if the path exists and isn't a regular file
[[nodiscard]] MgErr FNewDir(DiskPath path, int32_t permissions);
[[nodiscard]] MgErr FNewDirAndParents(DiskPath path);  // returns kFailureErr if a file is in the way
[[nodiscard]] MgErr FRemove(DiskPath path);             // a folder must be empty, and a file must not be read-only
// Return kExistsErr if the destination exists. A copy that fails leaves no file behind.
[[nodiscard]] MgErr FCopy(DiskPath source, DiskPath destination);
[[nodiscard]] MgErr FMove(DiskPath source, DiskPath destination);
[[nodiscard]] MgErr FGetInfo(DiskPath path, FileInfoRec* info);
[[nodiscard]] MgErr FGetInfo64(DiskPath path, CFInfoRec* info);
[[nodiscard]] MgErr FGetInfoOpt(DiskPath path, CFInfoRec* info, int32_t unused);
OUTSIDE_API [[nodiscard]] MgErr FSetInfo(DiskPath path, FileInfoRec* info);  // sets only the modification date
[[nodiscard]] MgErr FSetInfo64(DiskPath path, CFInfoRec* info);
[[nodiscard]] MgErr FGetAccessRights(DiskPath path, PStr owner, PStr group, int32_t* permissions);
MgErr FSetAccessRights(DiskPath path, ConstPStr ownerOrNone, ConstPStr groupOrNone, int32_t permissions);
int32_t FGetDefPerm(int32_t permissions);
OUTSIDE_API LStrHandle FGetDefGroup(OrNull<LStrHandle> group);  // returns an empty text: in the given handle, or in a new one if it is null
MgErr FIsShortcut(DiskPath path, Bool32* isShortcut);
[[nodiscard]] MgErr FGetCanonicalPath(DiskPath path, Path* resolved);
Path FMakeCanonicalPath(OrNull<Path> destination, DiskPath path);  // returns null if the text can't be parsed
OUTSIDE_API MgErr FileNameChk(ConstPStr name, int32_t unused, int32_t unused2, uint8_t* out);
// Returns 1 if it stops at "*", "?" or a backslash.
OUTSIDE_API int32_t FFindMatchCh(const uint8_t* text, int32_t* indexInOut, int32_t length);
void UnixUserUtil_GetUserName(int32_t unused, PStr name);
void UnixUserUtil_GetGroupName(int32_t unused, PStr name);

// Finds the top folder of the file system that holds the path. *volume may be null, or the path itself.
[[nodiscard]] MgErr FMGetVolPath(DiskPath path, Path* volume);

}  // extern "C"

// Copy or move a file over an existing one. The old file remains until the new one is complete.
[[nodiscard]] MgErr FCopyOver(DiskPath source, DiskPath destination);
[[nodiscard]] MgErr FMoveOver(DiskPath source, DiskPath destination);

// Returns kIOErr for anything but a regular file: opening a device may have effects, and opening a pipe may block
// for ever.
[[nodiscard]] MgErr FMOpenRegularFile(File* file, DiskPath path, FileOpenMode openMode);
bool FCorrectCase(Path pathInOut);     // Corrects the case of the names to that on the disk. Returns false if nothing changed.
struct FileId {
    uint64_t disk, file;
    bool operator==(const FileId&) const = default;
};
FileId FGetFileId(OrNull<ConstPath> path);  // equal for all paths that lead to the same file or folder; {} if the path leads nowhere

BasicService* FileManagerService();
BasicService* UnixUserUtilService();
