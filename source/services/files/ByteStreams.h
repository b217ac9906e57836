// What programs read from byte streams and write to them. A file is a path when isPath is set, else a refnum: see FileArgument.
// Data are the address of a datum, whose type is a place in the map; an index below 0 stands for none.
//
// kEndOfFileErr: there was less than the program asked for; it has what there was. Other errors leave empty data.
#pragma once
#include "core/Flags.h"
#include "data/space/FlatString.h"
#include "services/files/FileOpening.h"
#include "text/streams/Endianizer.h"

// Strings and arrays of them, one a line.
constexpr int32_t kConvertLineEnds = 0x2000000;
// flags: kConvertLineEnds or 0. Others that compiled code gives mean nothing here.
MgErr FPWriteText(PathOrRefnum file, Bool32 isPath, const void* textOrTexts, const DSTM* map, int32_t typeIndex, OrNull<uint32_t*> refnumOut,
                  int32_t flags);

// So many characters into a string, or lines into an array of strings; -1: all. A null count stands for one line, or for the
// whole text.
MgErr FPReadText(PathOrRefnum file, Bool32 isPath, OrNull<const int32_t*> countOrAll, Bool32 lines, Bool32 convertEOL, OrNull<void*> textOrTexts,
                 const DSTM* map, int32_t typeIndex, int32_t countTypeIndex, OrNull<uint32_t*> refnumOut, OrNull<const DSHeader*> dataSpace);  // without a count: all, but with lines a single one

// Flattened data. The byte order is what EndianizerFromSelector knows.
enum WriteBinaryFlags : int32_t { kWritePlain = 0, kWriteOldFormat = 1, kWriteSizes = 4 };  // sizes: of the string or array that is written
FLAGS(WriteBinaryFlags)
MgErr FPWriteBinary(PathOrRefnum file, Bool32 isPath, const void* data, const DSTM* map, int32_t typeIndex,
                    OrNull<uint32_t*> refnumOut, WriteBinaryFlags flags, ByteOrderSelector byteOrder);
// Counts are one number, or a cluster with one for each dimension. Null: one datum. Without a type of the data they are
// characters, which go into a string as they are; null: one.
MgErr FPReadBinary(PathOrRefnum file, Bool32 isPath, OrNull<uint32_t*> refnumOut, OrNull<int32_t*> countsInOut, OrNull<void*> data,
                   OrNull<const DSTM*> map, int32_t countTypeIndex, int32_t dataTypeIndex, int32_t outTypeIndex, ByteOrderSelector byteOrder,
                   int32_t flags, OrNull<const DSHeader*> dataSpace);  // countsInOut: null: one datum; -1: all. data, map: null only for characters
