// What programs ask about files, folders and their disks. Every output may be null, and is empty or 0 after an error.
#pragma once
#include "core/times/Clock.h"
#include "files/manager/FileManager.h"
#include "text/strings/LString.h"

// The size is that of a file in bytes, or the number of a folder's entries. The resolved path is the canonical one.
MgErr FPInfo(OrNull<ConstPath> path, OrNull<uint8_t*> isFolder, OrNull<int64_t*> size, OrNull<ATime128*> modified, OrNull<Path> resolved,
             OrNull<uint8_t*> isShortcut);
MgErr FPGetVolumeInfo(OrNull<ConstPath> path, OrNull<Path> volumePath, OrNull<uint64_t*> total, OrNull<uint64_t*> used, OrNull<uint64_t*> free,
                      OrNull<uint32_t*> blockSize);

// Null for what is to stay. This target takes no new rights, and refuses new types: kFileTypeErr.
MgErr FPAccessRights(OrNull<ConstPath> path, OrNull<LStrHandle> newOwner, OrNull<LStrHandle> newGroup, OrNull<const int16_t*> newPermissions,
                     OrNull<LStrHandle*> owner, OrNull<LStrHandle*> group, OrNull<int16_t*> permissions);
MgErr FPTypeAndCreator(ConstPath path, OrNull<LStrHandle> newType, OrNull<LStrHandle> newCreator, OrNull<LStrHandle*> type,
                       OrNull<LStrHandle*> creator);

// Local times; the text is made when it is null. Formats 0 to 2: 12/31/03, Wednesday, December 31, 2003, and the same shorter.
MgErr DateLStr(OrNull<LStrHandle*> text, uint32_t seconds, int32_t dateStyle);
MgErr TimeLStr(OrNull<LStrHandle*> text, uint32_t seconds, Bool32 withSeconds);
