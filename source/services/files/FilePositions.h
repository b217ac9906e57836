// The position and size of a file. The type index is that of the refnum's type. For a datalog, positions and sizes count
// records.
#pragma once
#include "services/files/FileOpening.h"

enum FilePositionMode : int32_t { kPositionFromStart = 0, kPositionFromEnd = 1, kPositionFromCurrent = 2 };

// Moves the file's position. Without `positionInOut` it moves by `delta`; with it, it moves to that position or, with
// `report`, only returns the position. One of the two is required. Returns kEndOfFileErr if the target lies outside the
// file: before the start, the position becomes the start; after the end, a byte stream keeps its position and a datalog
// moves to its end.
MgErr FPSeek(uint32_t refnum, OrNull<const DSTM*> map, int32_t refnumTypeIndex, FilePositionMode mode, OrNull<const int64_t*> delta,
             OrNull<int64_t*> positionInOut, Bool32 report);

// Return the size of a file, or set it if `set` is 1: the new size is the given one, counted from the start, the end or the
// position. This can't set the size of a datalog. Sizes may be null, but setting needs one. size32InOut receives INT32_MAX
// for larger files.
MgErr FPEOF(uint32_t refnum, OrNull<const DSTM*> map, int32_t refnumTypeIndex, FilePositionMode mode, Bool32 set, OrNull<int32_t*> size32InOut,
            OrNull<int64_t*> size64InOut);
MgErr FPGetOrSetFileSize(uintptr_t file, Bool32 isPath, OrNull<const DSTM*> map, int32_t refnumTypeIndex, FilePositionMode mode, Bool32 set,
                         OrNull<int64_t*> size64InOut, OrNull<uint32_t*> refnumOut);
