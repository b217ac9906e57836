// The target's file system: a folder of the host holds its absolute root "/", and no path leads out of
// it, neither by ".." nor by a link. Relative paths start at "/c", the start-up volume. A name that has
// no exact match finds the entry that differs only in the case of its letters, also when it is created.
//
// Numbers count as the target's: a failing call returns -1 (or null) and leaves 0x8000 plus the error's
// number in errnoGet(). A success leaves that alone. Streams are the C library's and serve logs: use its own
// fwrite with them, and the calls below for all others. Whoever reads too opens files by the file manager.
#pragma once
#include <cstdint>
#include <cstdio>
#include <string>

// Chooses the host's folder and lays out there what every target has: "/c", "/c/tmp" (also reached as
// "/tmp"), "/c/fq-rt/system". -1 when that fails. Before it is called there are no files at all.
int32_t SetRootFolder(const std::string& hostFolder);
std::string RootFolder();  // the host's path, for tests and messages to whoever starts the engine

namespace target {

enum : int32_t {  // for open
    kReadOnly = 0,
    kWriteOnly = 1,
    kReadWrite = 2,
    kCreate = 0x200,
    kTruncate = 0x400,
    kExclusive = 0x800,  // with kCreate: fails when the file exists
    kOnlyRegular = 0x10000,  // fails for a folder, a device or a pipe, which may wait for ever
};
enum : uint32_t { kModeKind = 0170000, kModeFolder = 0040000, kModeFile = 0100000, kModeOwnerWrite = 0200, kModePermissions = 0777 };

// There are no owners: a file whose owner-write bit is clear cannot be opened for writing by anybody.
// flags: kReadOnly, kWriteOnly or kReadWrite, with the flags declared behind them added.
int32_t open(const char* path, int32_t flags, int32_t permissions);
int32_t close(int32_t descriptor);
FILE* fdopen(int32_t descriptor, const char* mode);
FILE* fopen(const char* path, const char* mode);
// For logs in a folder where others can write too: refuses a link in the file's place, and a new file is only its
// owner's to read.
FILE* fopenPrivate(const char* path, const char* mode);
int32_t fclose(FILE* stream);
int32_t fflush(FILE* stream);
int32_t ftruncate(int32_t descriptor, int64_t size);
int32_t lock(int32_t descriptor);  // waits until no other one that holds the file or folder is locked; closing unlocks
bool tryLock(int32_t descriptor);  // without waiting; false: somebody else has it
constexpr int32_t kSyncRequest = 21;  // everything written so far reaches the disk
// Fails for any request but kSyncRequest.
int32_t ioctl(int32_t descriptor, int32_t request, int32_t unused);

struct FileStatus {
    uint32_t mode;  // kind and permissions
    int64_t size;
    uint32_t modified;  // seconds since 1970
    uint32_t modifiedNanoseconds;
    uint64_t id;        // a file that takes another's place has one of its own
    uint64_t disk;      // on which nothing else has that id
    uint32_t names;     // that the disk has for it
    bool IsFolder() const { return (mode & kModeKind) == kModeFolder; }
    bool IsFile() const { return (mode & kModeKind) == kModeFile; }
};
int32_t stat(const char* path, FileStatus* status);
int32_t fstat(int32_t descriptor, FileStatus* status);
std::string spelling(const char* path);  // with the letters that its names have on the disk; empty: it leads nowhere
// Where that really lies: a path without links and "..". Behind the last name that is there come the others as they are. Empty: no memory.
std::string location(const char* path);

// Outside libraries open files by the host's own calls, which know nothing of the root: the path that leads them to the same file, and
// the one that it has here (empty: it lies outside the root).
std::string hostPath(const char* path);
std::string pathOfHost(const char* hostPath);

struct VolumeStatus {
    int32_t blockSize;
    uint64_t blocks;
    uint64_t freeBlocks;
    uint64_t availableBlocks;
    uint32_t id[2];
};
int32_t statfs(const char* path, VolumeStatus* status);

// Removing and renaming mean a link itself, not what it leads to.
int32_t mkdir(const char* path);
int32_t rmdir(const char* path);
int32_t unlink(const char* path);
int32_t remove(const char* path);                        // a file or an empty folder
int32_t rename(const char* path, const char* newPath);   // refuses a new path that exists
int32_t replace(const char* path, const char* newPath);  // takes the place and the permissions of a file there, in one step
constexpr int32_t kOtherDisk = 0x8012;                   // errnoGet() after these two: only a copy can get there
bool isLink(const char* path);
int32_t utime(const char* path, uint32_t accessedSeconds, uint32_t modifiedSeconds);  // since 1970

struct Folder;
Folder* opendir(const char* path);
int32_t readdir(Folder* folder, const char** name);  // the next one without "." and "..", valid until the next call; null at the end
int32_t closedir(Folder* folder);

char* getcwd(char* buffer, uint32_t size);  // null when it does not fit
void ioDefPathGet(char* buffer);            // the same folder, into at least 1024 bytes

const char* strerror(int32_t error);  // text for a number of errnoGet()
}
