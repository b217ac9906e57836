// Reads and writes byte streams for programs. `file` is a path if isPath is set, else a refnum; see FileArgument. Data are
// passed as the address of a datum, with its type as an index in `map`; a negative index means no type.
//
// kEndOfFileErr means that there were fewer data than requested; the program receives those. After other errors the data are
// empty.
#pragma once
#include "core/Flags.h"
#include "data/space/FlatString.h"
#include "services/files/FileOpening.h"
#include "text/streams/Endianizer.h"

// Writes a string, or an array of strings with one line each. `flags` is kConvertLineEnds or 0; other flags of compiled code
// are ignored.
constexpr int32_t kConvertLineEnds = 0x2000000;
MgErr FPWriteText(uintptr_t file, Bool32 isPath, const void* textOrTexts, const DSTM* map, int32_t typeIndex, OrNull<uint32_t*> refnumOut,
                  int32_t flags);

// Reads characters into a string, or with `lines` lines into an array of strings. A count of -1 reads everything. A null
// count reads a single line if `lines` is set, else everything.
MgErr FPReadText(uintptr_t file, Bool32 isPath, OrNull<const int32_t*> countOrAll, Bool32 lines, Bool32 convertEOL, OrNull<void*> textOrTexts,
                 const DSTM* map, int32_t typeIndex, int32_t countTypeIndex, OrNull<uint32_t*> refnumOut, OrNull<const DSHeader*> dataSpace);

// Writes flattened data; with kWriteSizes, the size of a string or array is written before it. EndianizerFromSelector
// describes the byte orders.
enum WriteBinaryFlags : int32_t { kWritePlain = 0, kWriteOldFormat = 1, kWriteSizes = 4 };
FLAGS(WriteBinaryFlags)
MgErr FPWriteBinary(uintptr_t file, Bool32 isPath, const void* data, const DSTM* map, int32_t typeIndex,
                    OrNull<uint32_t*> refnumOut, WriteBinaryFlags flags, int32_t byteOrder);
// Reads flattened data. countsInOut is one number, or a cluster with one for each dimension; -1 reads everything, null reads
// one datum. If the data have no type, characters are read into a string, and null reads one character. `data` and `map` may
// be null only for characters.
MgErr FPReadBinary(uintptr_t file, Bool32 isPath, OrNull<uint32_t*> refnumOut, OrNull<int32_t*> countsInOut, OrNull<void*> data,
                   OrNull<const DSTM*> map, int32_t countTypeIndex, int32_t dataTypeIndex, int32_t outTypeIndex, int32_t byteOrder,
                   int32_t flags, OrNull<const DSHeader*> dataSpace);
