// Arrays that compiled code builds from one value, gives new sizes, inserts into and deletes from. They are the arrays
// of ArrayResize.h, under the same limit: kMemErr for 1 GB or more.
//
// Lists of new sizes belong to the caller, who gets 0 for each negative one.
#pragma once
#include "core/memory/HandleData.h"
#include "types/core/DSTM.h"
#include "types/kinds/containers/TDSubArray.h"
#include <cstring>

// Every element gets the value. A negative number of dimensions only makes room: the elements are undefined.
// dimensions: from 1. If it is negative, the new elements stay undefined, and the value may be null.
// sizes: the size that each dimension shall have. A negative one counts as 0, and becomes that.
MgErr InitArray(const DSTM* map, int32_t valueTmi, OrNull<const void*> value, UHandle* array, int32_t dimensions, int32_t* sizes);

// The source's elements, one row after the other, as far as there is room; the rest gets its default value. Both may be
// the same array. Without elements the destination is null.
MgErr ReshapeArray(const DSTM* map, int32_t elementTmi, OrNull<UHandle*> source, UHandle* destination, int32_t sourceDimensions,
                   int32_t dimensions, int32_t* sizes);
// The same from a view, which may lie in the destination. An empty array keeps sizes such as 0 by 3.
MgErr ReshapeSubArray(const DSTM* map, int32_t elementTmi, const SubArray* source, UHandle* destination, int32_t sourceDimensions,
                      int32_t dimensions, int32_t* sizes);
[[nodiscard]] MgErr ReshapeArrayTDR(const TDR& element, OrNull<UHandle*> source, UHandle* destination, int32_t sourceDimensions,
                                    int32_t dimensions, int32_t* sizes);

// Slices of zeros before that index. kArgErr: no slices, or an index beyond the end.
// count: from 1.
inline MgErr InsertIntoArray(UHandle* array, int32_t dimensions, int32_t eltSize, int32_t headerSize, int32_t dimension, int32_t position,
                             int32_t count);

// Takes length slices out, as far as there are so many. The output is the source or another block of its sizes. What
// is deleted goes to an array (with a header size), to one element (without), or is released (null) by the element type
// of the entry arrayIndexOrNone, unless that is negative. DimensionCounts has the source's in its upper half and the deleted
// part's in its lower one. Arrays whose type has no variable size keep their blocks. kArgErr: also a single element that
// was not there.
// dimensionCounts: how many the source has in the upper half, and how many the deleted part has in the lower one.
// length: elements of a vector, rows or columns of a matrix. More than there are means all.
// index: any number. Only what lies inside the array counts.
MgErr DeleteFromArray(UHandle* filledSource, int32_t arrayIndexOrNone, OrNull<UHandle*> output, uint32_t dimensionCounts, int32_t eltSize,
                      int32_t headerSize, int32_t dimension, int32_t index, int32_t length, int32_t deletedHeaderSize, OrNull<void*> deleted,
                      const DSTM* map, int32_t outputIndexOrNone);  // the indexes are those of arrays in the map; a header size of 0: deleted is one element

// How many elements the type declares, with the highest bit when all its sizes are fixed. -1: some size is variable;
// 0x80000000: too many.
int32_t GetFixedArrayEltCount(const TDR& array);

// Only InsertIntoArray calls these.
MgErr InsertSlices(UHandle* array, int32_t dimensions, int32_t eltSize, int32_t headerSize, int32_t dimension, int32_t position, int32_t count);

// Most programs put one number behind the others of a vector, whose block has room for it. Any call would take longer than that.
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
