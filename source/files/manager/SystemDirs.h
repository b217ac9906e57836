// Volumes, the standard folders of the target, and where the application and the engine lie.
#pragma once
#include "files/manager/FileManager.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <string>

constexpr char kTempFolder[] = "/c/tmp";  // the system's

// Gives the path of the application that the settings want started at boot, or nothing. The start of the engine
// hands it over, since settings are kept in files; while it is null there is no such application.
extern std::string (*gStartupAppSetting)();

void SetTmpDir(const std::string& folderOrDefault);  // for FTmpDir, at the start; an empty text: that of the system again

struct VInfoRec {
    uint32_t total, used, free;  // bytes, at most 0xFFFFFFFF
};

extern "C" {

// Each output may be null. A path that does not exist yet counts for its nearest folder.
[[nodiscard]] MgErr FMGetVolInfo64(DiskPath path, OrNull<uint64_t*> freeBytes, OrNull<uint64_t*> totalBytes, OrNull<uint32_t*> blockSize);
OUTSIDE_API [[nodiscard]] MgErr FMGetVolInfo(DiskPath path, OrNull<double*> totalBytes, OrNull<double*> freeBytes);
OUTSIDE_API [[nodiscard]] MgErr FGetVolInfo(Path pathInOut, VInfoRec* info);  // the path becomes that of its volume

// Each *path may be null, and is the caller's.
[[nodiscard]] MgErr FResDir(Path* path);
[[nodiscard]] MgErr FSystemDir(Path* path);
[[nodiscard]] MgErr FGetTempDir(Path* path);  // the system's
[[nodiscard]] MgErr FTmpDir(Path* path);  // the engine's, which a setting may move
// In that folder; the format writes one long number, which no other running engine has. A null path makes a new one; after
// a failure it is disposed of, and the result null.
Path FTmpFilePath(const char* formatOfOneLong, OrNull<Path> path);
[[nodiscard]] MgErr FGetWorkingDir(Path* path);
OUTSIDE_API MgErr FGetOSFolderPath(Path* unused, int32_t kind);  // there are none: kArgErr for kind 0, else kNotFoundErr
[[nodiscard]] MgErr GetSystemDir(int32_t kind, Bool32 create, Path* path);  // kinds 0 to 13; most are no path

// The start-up application that the settings name, else the program that was started. kArgErr: no room.
[[nodiscard]] MgErr FAppCStr(char* buffer, int32_t size);
[[nodiscard]] MgErr FGetAppPath(Path* path);  // the answer of the first call stays
[[nodiscard]] MgErr FAppPath(Path* path);  // the folder that holds it
int32_t FindModulePathOfAddress(OrNull<char*> buffer, int32_t size, const void* address);  // 1: found

}
