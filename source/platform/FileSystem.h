// The target's file system. Its root "/" is a folder of the host, and no path leads out of that folder, neither by
// ".." nor by a link. Relative paths start at "/c", the start-up volume. If a name has no exact match, an entry
// that differs only in case, or has the name in UTF-8, is used, also when creating a file.
//
// Error numbers are the target's: a failing call returns -1 (or null), and errnoGet() then gives 0x8000 plus the
// error's number. A successful call doesn't change errnoGet(). Streams (FILE*) are the C library's and serve for
// logs: write to them with its fwrite, but use the functions here for everything else. Code that also reads files
// uses the file manager instead.
#pragma once
#include <cstdint>
#include <cstdio>
#include <string>

// Chooses the host's folder, and creates in it what every target has: "/c", "/c/tmp" (also reached as "/tmp") and
// "/c/fq-rt/system". Returns -1 on failure. Until this is called there are no files at all.
int32_t SetRootFolder(const std::string& hostFolder);
std::string RootFolder();  // path on the host, for tests and for messages to the person who starts the engine

namespace target {

enum : int32_t {  // for open
    kReadOnly = 0,
    kWriteOnly = 1,
    kReadWrite = 2,
    kCreate = 0x200,
    kTruncate = 0x400,
    kExclusive = 0x800,  // with kCreate: fails if the file exists
    kOnlyRegular = 0x10000,  // fails for a folder, device or pipe, since opening a pipe may block for ever
};
enum : uint32_t { kModeKind = 0170000, kModeFolder = 0040000, kModeFile = 0100000, kModeOwnerWrite = 0200, kModePermissions = 0777 };

// Files have no owners: if the owner-write bit is clear, no one can open the file for writing.
// flags: kReadOnly, kWriteOnly or kReadWrite, plus any of the other flags.
int32_t open(const char* path, int32_t flags, int32_t permissions);
int32_t close(int32_t descriptor);
FILE* fdopen(int32_t descriptor, const char* mode);
FILE* fopen(const char* path, const char* mode);
// Opens a log in a folder where other users can write, too. Fails if a link lies in the file's place. Only its
// owner can read a new file.
FILE* fopenPrivate(const char* path, const char* mode);
int32_t fclose(FILE* stream);
int32_t fflush(FILE* stream);
int32_t ftruncate(int32_t descriptor, int64_t size);
int32_t lock(int32_t descriptor);  // Waits until no other descriptor has locked the file or folder. Closing the descriptor unlocks it.
bool tryLock(int32_t descriptor);  // doesn't wait; returns false if another descriptor has the lock
constexpr int32_t kSyncRequest = 21;  // writes all buffered data to the disk
// Fails for any request but kSyncRequest.
int32_t ioctl(int32_t descriptor, int32_t request, int32_t unused);

struct FileStatus {
    uint32_t mode;  // kind and permissions
    int64_t size;
    uint32_t modified;  // seconds since 1970
    uint32_t modifiedNanoseconds;
    uint64_t id;        // a file that replaces another one has a new id
    uint64_t disk;      // id of the disk; file ids are unique on one disk
    uint32_t names;     // number of names (hard links) that the file has
    bool IsFolder() const { return (mode & kModeKind) == kModeFolder; }
    bool IsFile() const { return (mode & kModeKind) == kModeFile; }
};
int32_t stat(const char* path, FileStatus* status);
int32_t fstat(int32_t descriptor, FileStatus* status);
// Returns the path with the case of letters that its names have on the disk; empty if the path doesn't exist.
std::string spelling(const char* path);
// Resolves links and "..". Names behind the last one that exists are kept as they are. Returns an empty text if
// memory runs out.
std::string location(const char* path);

// Outside libraries open files by the host's own calls, which don't know the target's root. hostPath converts a
// path for them. pathOfHost converts such a path back, and returns an empty text if it lies outside the root.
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

// These functions remove or rename a link itself, not the file that it leads to.
int32_t mkdir(const char* path);
int32_t rmdir(const char* path);
int32_t unlink(const char* path);
int32_t remove(const char* path);                        // removes a file or an empty folder
int32_t rename(const char* path, const char* newPath);   // fails if the new path exists
// Like rename, but replaces an existing file in one step, and keeps that file's owner, group and permissions.
int32_t replace(const char* path, const char* newPath);
constexpr int32_t kOtherDisk = 0x8012;                   // errnoGet() after rename or replace to another disk; copy the file instead
bool isLink(const char* path);
int32_t utime(const char* path, uint32_t accessedSeconds, uint32_t modifiedSeconds);  // in seconds since 1970

struct Folder;
Folder* opendir(const char* path);
// Gives the next name, which is valid until the next call; null at the end. Leaves out "." and "..".
int32_t readdir(Folder* folder, const char** name);
int32_t closedir(Folder* folder);

char* getcwd(char* buffer, uint32_t size);  // returns null if the buffer is too small
void ioDefPathGet(char* buffer);            // gives the current folder, too; the buffer needs at least 1024 bytes

const char* strerror(int32_t error);  // text for an error number from errnoGet()
}
