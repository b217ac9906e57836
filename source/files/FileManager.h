// Files and folders of the target, by their paths. Nothing here throws.
#pragma once
#include "files/PathRef.h"

struct CFInfoRec {
    QuadChar type, creator;
    int32_t permissions;
    int64_t size;  // bytes of a file, entries of a folder
    int64_t resourceSize;
    uint32_t created, modified;  // seconds since 1904
    int32_t isFolder, isInvisible;
    int16_t locationV, locationH;
    uint8_t owner[256], group[256];
};

enum FileExistence : int32_t { kNothingThere = 0, kFileThere = 1, kFolderThere = 2 };

extern "C" {  // external code calls these by name

int32_t FExists(ConstPath path);         // a FileExistence; nothing for a path that is not absolute
int32_t FIsSpecialFile(ConstPath path);  // 1: something that is no regular file
[[nodiscard]] MgErr FGetInfoOpt(ConstPath path, CFInfoRec* info, int32_t unused);
// The folder at which the path's file system begins. *volume may be null, or the path itself.
[[nodiscard]] MgErr FMGetVolPath(ConstPath path, Path* volume);

}  // extern "C"
