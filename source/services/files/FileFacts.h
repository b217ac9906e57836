// What programs ask about files, folders and their disks. Every output may be null, and is empty or 0 after an error.
#pragma once
#include "core/times/Clock.h"
#include "files/manager/FileManager.h"
#include "text/strings/LString.h"
#include "text/times/TimeManager.h"

// Only null: files here have no type or creator that could be changed, and any text gets an error.
using UnsetFileType = LStrHandle;

// The size is that of a file in bytes, or the number of a folder's entries. The resolved path is the canonical one.
MgErr FPInfo(ConstPath path, OrNull<uint8_t*> isFolder, OrNull<int64_t*> size, OrNull<ATime128*> modified, OrNull<Path> resolved,
             OrNull<uint8_t*> isShortcut);
MgErr FPGetVolumeInfo(ConstPath absolutePath, OrNull<Path> volumePath, OrNull<uint64_t*> total, OrNull<uint64_t*> used, OrNull<uint64_t*> free,
                      OrNull<uint32_t*> blockSize);

// Null for what is to stay. This target takes no new rights, and refuses new types: kFileTypeErr.
MgErr FPAccessRights(ConstPath path, OrNull<LStrHandle> newOwner, OrNull<LStrHandle> newGroup, OrNull<const int16_t*> newPermissions,
                     OrNull<LStrHandle*> owner, OrNull<LStrHandle*> group, OrNull<int16_t*> permissions);
MgErr FPTypeAndCreator(ConstPath path, OrNull<UnsetFileType> newType, OrNull<UnsetFileType> newCreator, OrNull<LStrHandle*> type,
                       OrNull<LStrHandle*> creator);

// Local times; the text is made when it is null. A style that is none of the first three counts as the next of them.
MgErr DateLStr(LStrHandle* text, uint32_t secondsSince1904, DateStyle style);
MgErr TimeLStr(LStrHandle* text, uint32_t secondsSince1904, Bool32 withSeconds);
