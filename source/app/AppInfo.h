// The application that hosts the engine: its names, and the trailer at the end of an application file.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"

struct AppInfo {
    char fileName[1024];
    char ddeServiceName[256];
    int32_t isTopLevel = 1;  // 0 if the engine runs inside a client library
    char modDateString[256];
};
AppInfo* AppInst();
void SetAppFileName(const char* path);  // keeps the first 1023 characters

// The last 16 bytes of an application file.
struct AppFilesTrailer {
    QuadChar magic;    // 'APPB'
    uint32_t version;  // 4
    uint32_t flags;    // bit 0: the application is bound
    uint32_t reserved;
};
static_assert(sizeof(AppFilesTrailer) == 16);

// Returns kArgErr if the file can't be read or is too short, and 101 if it has no trailer. A null path means
// the running program's own file.
[[nodiscard]] MgErr ReadAppFilesInfo(AppFilesTrailer* trailer, OrNull<const PathRef*> path);
[[nodiscard]] MgErr GetRunTimeAppFilesInfo(AppFilesTrailer* trailer);
bool IsBoundApp();
// Opens an application file as a resource file; the caller closes it.
[[nodiscard]] MgErr GetAppFilesFlags(const PathRef* path, int32_t* resourceFile, OrNull<uint32_t*> flags);
