// Information about files, folders and disks, for programs. All outputs may be null. After an error they are empty or 0.
#pragma once
#include "core/times/Clock.h"
#include "files/manager/FileManager.h"
#include "text/strings/LString.h"
#include "text/times/TimeManager.h"

// `size` is the size of a file in bytes, or the number of entries in a folder. `resolved` receives the canonical path.
MgErr FPInfo(ConstPath path, OrNull<uint8_t*> isFolder, OrNull<int64_t*> size, OrNull<ATime128*> modified, OrNull<Path> resolved,
             OrNull<uint8_t*> isShortcut);
MgErr FPGetVolumeInfo(ConstPath absolutePath, OrNull<Path> volumePath, OrNull<uint64_t*> total, OrNull<uint64_t*> used, OrNull<uint64_t*> free,
                      OrNull<uint32_t*> blockSize);

// Pass null to leave a right or type unchanged. This platform doesn't change rights, and returns kFileTypeErr for new types.
MgErr FPAccessRights(ConstPath path, OrNull<LStrHandle> newOwner, OrNull<LStrHandle> newGroup, OrNull<const int16_t*> newPermissions,
                     OrNull<LStrHandle*> owner, OrNull<LStrHandle*> group, OrNull<int16_t*> permissions);
MgErr FPTypeAndCreator(ConstPath path, OrNull<LStrHandle> newType, OrNull<LStrHandle> newCreator, OrNull<LStrHandle*> type,
                       OrNull<LStrHandle*> creator);

// These convert a time to text in the local time zone. *text may be null. Styles after the third count as the third.
MgErr DateLStr(LStrHandle* text, uint32_t secondsSince1904, DateStyle style);
MgErr TimeLStr(LStrHandle* text, uint32_t secondsSince1904, Bool32 withSeconds);
