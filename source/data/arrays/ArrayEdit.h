// Functions with which compiled code fills, reshapes, inserts into and deletes from arrays. The arrays and their
// limit are those of ArrayResize.h: 1 GB or more gives kMemErr.
//
// Lists of new sizes belong to the caller. Negative sizes in them are replaced by 0.
#pragma once
#include "core/memory/HandleData.h"
#include "types/core/DSTM.h"
#include "types/kinds/containers/TDSubArray.h"
#include <cstring>

// Creates an array in which every element has the given value. sizes holds the size of each dimension; a negative
// size is replaced by 0. If dimensions is negative, its absolute value counts, the elements remain undefined, and
// value may be null.
MgErr InitArray(const DSTM* map, int32_t valueTmi, OrNull<const void*> value, UHandle* array, int32_t dimensions, int32_t* sizes);

// Copies the source's elements, row by row, to an array with other sizes. Remaining elements get their default value.
// source and destination may be the same array. If the new array has no elements, the destination is null.
MgErr ReshapeArray(const DSTM* map, int32_t elementTmi, OrNull<UHandle*> source, UHandle* destination, int32_t sourceDimensions,
                   int32_t dimensions, int32_t* sizes);
// Like ReshapeArray, but copies from a view, which may refer to the destination. An empty array keeps sizes such as 0
// by 3.
MgErr ReshapeSubArray(const DSTM* map, int32_t elementTmi, const SubArray* source, UHandle* destination, int32_t sourceDimensions,
                      int32_t dimensions, int32_t* sizes);
[[nodiscard]] MgErr ReshapeArrayTDR(const TDR& element, OrNull<UHandle*> source, UHandle* destination, int32_t sourceDimensions,
                                    int32_t dimensions, int32_t* sizes);

// Inserts count slices of zeros before the given position; count is at least 1. Returns kArgErr if there are no
// slices, or if the position is beyond the end.
inline MgErr InsertIntoArray(UHandle* array, int32_t dimensions, int32_t eltSize, int32_t headerSize, int32_t dimension, int32_t position,
                             int32_t count);

// Deletes `length` slices (elements of a vector, rows or columns of a matrix) from `index` on. Only slices inside the
// array are deleted, so any `index` and `length` are allowed.
// The remaining array is stored in `output`, which is the source or another block with the same sizes. The deleted part
// is stored in `deleted`: as an array, or as one element if deletedHeaderSize is 0. If `deleted` is null, the part is
// released, using the element type of the map entry arrayIndexOrNone unless that is negative.
// dimensionCounts has the number of dimensions of the source in its upper half, and that of the deleted part in its
// lower half. Arrays whose type has no variable size keep their blocks. Also returns kArgErr if a single element was
// to be deleted but doesn't exist.
MgErr DeleteFromArray(UHandle* filledSource, int32_t arrayIndexOrNone, OrNull<UHandle*> output, uint32_t dimensionCounts, int32_t eltSize,
                      int32_t headerSize, int32_t dimension, int32_t index, int32_t length, int32_t deletedHeaderSize, OrNull<void*> deleted,
                      const DSTM* map, int32_t outputIndexOrNone);  // both indexes are those of arrays in the map

// Returns the number of elements that the type declares, with the highest bit set if all its sizes are fixed. Returns
// -1 if any size is variable, and 0x80000000 if there are too many elements.
int32_t GetFixedArrayEltCount(const TDR& array);

// Called only by InsertIntoArray.
MgErr InsertSlices(UHandle* array, int32_t dimensions, int32_t eltSize, int32_t headerSize, int32_t dimension, int32_t position, int32_t count);

// Returns whether the call of InsertIntoArray appends one number to a vector whose block has room for it. This is the
// most frequent case, and a function call would take longer than the work itself.
inline bool AppendsNumber(UHandle array, uint32_t eltSize, uint32_t headerSize, uint32_t position)
{
    const UPtr data = *array;
    const uint32_t end = HeaderOf(data)->size;
    const auto size = reinterpret_cast<uint32_t*>(data);
    if (((end ^ (headerSize + position * eltSize)) | (*size ^ position)) || !GrowHandleInPlace(array, end + eltSize))
        return false;
    *size = position + 1;
    std::memset(data + end, 0, 4);
    std::memset(data + end + eltSize - 4, 0, 4);
    return true;
}

inline MgErr InsertIntoArray(UHandle* array, int32_t dimensions, int32_t eltSize, int32_t headerSize, int32_t dimension, int32_t position,
                             int32_t count)
{
    const bool isNumberInVector = !((dimensions ^ 1) | dimension | (count ^ 1) | ((eltSize - 4) & ~4) | !array);  // of 4 or 8 bytes
    if (isNumberInVector && *array && AppendsNumber(*array, eltSize, headerSize, position))
        return kNoErr;
    return InsertSlices(array, dimensions, eltSize, headerSize, dimension, position, count);
}
