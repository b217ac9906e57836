// Volumes, the standard folders of the target, and where the application and the engine lie.
#pragma once
#include "files/manager/FileManager.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <string>

constexpr char kTempFolder[] = "/c/tmp";  // the system's own folder for temporary files

// Returns the path of the start-up application that the settings name, or an empty text. Set by the start of the
// engine, since the settings themselves are kept in files. Null: there is no start-up application.
extern std::string (*gStartupAppSetting)();

// Sets the folder of FTmpDir. Call at the start. An empty text restores the system's folder.
void SetTmpDir(const std::string& folderOrDefault);

struct VInfoRec {
    uint32_t total, used, free;  // in bytes, at most 0xFFFFFFFF
};

extern "C" {

// If the path doesn't exist, its nearest existing folder counts.
[[nodiscard]] MgErr FMGetVolInfo64(DiskPath path, OrNull<uint64_t*> freeBytes, OrNull<uint64_t*> totalBytes, OrNull<uint32_t*> blockSize);
OUTSIDE_API [[nodiscard]] MgErr FMGetVolInfo(DiskPath path, OrNull<double*> totalBytes, OrNull<double*> freeBytes);
OUTSIDE_API [[nodiscard]] MgErr FGetVolInfo(Path pathInOut, VInfoRec* info);  // replaces the path by that of its volume

// If *path is null the function makes it; it belongs to the caller.
[[nodiscard]] MgErr FResDir(Path* path);
[[nodiscard]] MgErr FSystemDir(Path* path);
[[nodiscard]] MgErr FGetTempDir(Path* path);  // the system's folder for temporary files
[[nodiscard]] MgErr FTmpDir(Path* path);  // the engine's folder for temporary files, which a setting may move
// Makes a path in the folder of FTmpDir. The format has one place for a long number, which gets a value that no
// other running engine uses. A null path makes a new one. On failure the path is disposed of and the result is
// null.
Path FTmpFilePath(const char* formatOfOneLong, OrNull<Path> path);
[[nodiscard]] MgErr FGetWorkingDir(Path* path);
OUTSIDE_API MgErr FGetOSFolderPath(Path* unused, int32_t kind);  // there are no such folders: returns kArgErr for kind 0, else kNotFoundErr
[[nodiscard]] MgErr GetSystemDir(int32_t kind, Bool32 create, Path* path);  // kind: 0 to 13; most kinds give "not a path"

// Gives the start-up application that the settings name, or else the program that was started. Returns kArgErr if
// the buffer is too small.
[[nodiscard]] MgErr FAppCStr(char* buffer, int32_t size);
[[nodiscard]] MgErr FGetAppPath(Path* path);  // later calls repeat the first answer
[[nodiscard]] MgErr FAppPath(Path* path);  // folder that holds the application
int32_t FindModulePathOfAddress(OrNull<char*> buffer, const void* address);  // returns 1 if found. Room: kMaxUnixPath

}
