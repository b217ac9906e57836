// A single function by which programs manage the files of archives. The path of such a file is the archive's path
// followed by the file's name.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

struct LibrarynList;
using LibrarynListHandle = LibrarynList**;  // the old entries are disposed of

enum LibrarynOperation : int32_t {
    kLibrarynGetInfo, kLibrarynSetInfo, kLibrarynCopy, kLibrarynMove, kLibrarynRemove, kLibrarynList,
};

// Records in the caller's data space. Their handles are resized, or created if they are null.
struct LibrarynInfo {
    uint32_t created, modified;
    LStrHandle type, creator;
    uint32_t version, size;
    uint8_t isTopLevel;
};
struct LibrarynEntry {
    LStrHandle name;
    uint32_t created, modified;
    LStrHandle type, creator;
    uint32_t version;
};
static_assert(sizeof(LibrarynEntry) == 24);
struct LibrarynList {
    int32_t count;
    LibrarynEntry entries[1];
};

extern "C" {

// Stores an error in *error, and in *failed whether it is above 0. Returns kMemErr or 0. path2 is only used to copy and
// move, `info` by the first two operations, `list` by the last.
OUTSIDE_API int32_t Libraryn(LibrarynOperation operation, Path path, OrNull<Path> path2, OrNull<LibrarynInfo*> info, OrNull<LibrarynListHandle> list,
                             uint8_t* failed, int32_t* error, OrNull<LStrHandle> errorText);

}
