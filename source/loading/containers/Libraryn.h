// For programs that manage archives: one entry point for everything that can be done to a file of an archive, which has
// the archive's path and its own name.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

struct LibrarynList;
using LibrarynListHandle = LibrarynList**;  // its old entries are disposed of

enum LibrarynOperation : int32_t {
    kLibrarynGetInfo, kLibrarynSetInfo, kLibrarynCopy, kLibrarynMove, kLibrarynRemove, kLibrarynList,
};

// Records of the caller's data space. Handles in them are resized, or made when they are null.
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

// *failed is 1 when *error is above 0. The result is kMemErr or 0. Which arguments count depends on the operation: the
// second path on copy and move, info on the first two, the list, whose old entries are disposed of, on the last.
OUTSIDE_API int32_t Libraryn(LibrarynOperation operation, Path path, OrNull<Path> path2, OrNull<LibrarynInfo*> info, OrNull<LibrarynListHandle> list,
                             uint8_t* failed, int32_t* error, OrNull<LStrHandle> errorText);

}
