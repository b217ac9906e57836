// Where a file's reading and writing goes on, and how long it is. The type, a place in the map, is that of the refnum: of a
// datalog, positions and sizes count records.
#pragma once
#include "services/files/FileOpening.h"

enum FilePositionMode : int32_t { kPositionFromStart = 0, kPositionFromEnd = 1, kPositionFromCurrent = 2 };

// Without a position: moves by the offset. With one: moves there or, with report, only tells where the file is.
// kEndOfFileErr: the target lies outside. Before the start means the start; behind the end, a byte stream stays where it is and
// a datalog goes to its end.
MgErr FPSeek(uint32_t refnum, OrNull<const DSTM*> map, int32_t refnumTypeIndex, FilePositionMode mode, OrNull<const int64_t*> delta,
             OrNull<int64_t*> positionInOut, Bool32 report);  // delta or position is needed

// Tells the size, or sets it: so much more than the start, the size or the position. A datalog's size is not set here.
// A size may be null; the short one is INT32_MAX for larger files.
MgErr FPEOF(uint32_t refnum, OrNull<const DSTM*> map, int32_t refnumTypeIndex, FilePositionMode mode, Bool32 set, OrNull<int32_t*> size32InOut,
            OrNull<int64_t*> size64InOut);  // set needs one of the sizes
MgErr FPGetOrSetFileSize(PathOrRefnum file, Bool32 isPath, OrNull<const DSTM*> map, int32_t refnumTypeIndex, FilePositionMode mode, Bool32 set,
                         OrNull<int64_t*> size64InOut, OrNull<uint32_t*> refnumOut);  // set needs a size
