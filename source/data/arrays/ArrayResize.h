// Resizes arrays of compiled code: every node that creates an array gives its output the right size before it writes
// the elements.
//
// An array of 1 GB or more isn't possible: the functions return kMemErr and change nothing, as they do if memory is
// exhausted. Where a new size is given by another array, a null array counts as empty.
#pragma once
#include "core/IUnknown.h"
#include "core/memory/HandleData.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"
#include "types/kinds/containers/TDArrayBase.h"
#include <cstring>

// Resize arrays whose elements contain no handles. headerSize is the offset of the first element. Blocks have spare
// room (RoundUpArrayEltNum), so adding single elements is cheap; the bytes after the last element are zero. An empty
// array becomes null, unless it has sizes to keep, such as 0 by 5.
inline MgErr FlatVectorResize(uint32_t eltSize, uint32_t headerSize, UHandle* array, OrNull<UHandle> sizeOf);
// Uses the size of the shorter array.
CPP_API MgErr FlatVectorResize2(uint32_t eltSize, uint32_t headerSize, UHandle* array, OrNull<UHandle> sizeOfA, OrNull<UHandle> sizeOfB);
inline MgErr LStrHandleResize(LStrHandle* string, int32_t length);
MgErr FlatArrayResize(uint32_t eltSize, uint32_t headerSize, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf);
CPP_API MgErr FlatArrayResize2(uint32_t eltSize, uint32_t headerSize, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOfA, OrNull<UHandle> sizesOfB);
// The caller writes the sizes of the dimensions. With `keep`, an array without elements keeps its block. If headerSize
// is 0, the block has no spare room.
MgErr FlatHandleResize(uint32_t eltSize, uint32_t headerSize, UHandle* array, uint32_t count, Bool32 keep);
uint32_t RoundUpArrayEltNum(uint32_t count, int32_t eltSize);

// Resizes an array of numbers, given by their type code with or without its attribute. The caller writes the sizes of
// the dimensions. The block is never disposed of.
MgErr NumericArrayResize(NumberTypeCode numberCode, int32_t dimensions, UHandle* array, uint32_t count);

// Resize arrays of any element type, which is given by the entry of a type map. Removed elements are released; new
// elements get their default value. Only ArrayResizeDSTM writes the sizes of the dimensions.
MgErr SetArraySizeDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, UHandle* array, uint32_t count, Bool32 keep);
MgErr SetArraySzAndInflateNewEltDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, UHandle* array, uint32_t count);
MgErr ArrayResizeDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf);
MgErr VectorResizeRT(const DSTM* map, int32_t elementTmi, UHandle* array, OrNull<UHandle> sizeOf);
// Gives the array behind one object the sizes of the array behind another. Both objects must own a whole array;
// otherwise the error of the query is returned.
MgErr ArrayInterfaceResizeDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, IUnknown** filledSlot, OrNull<IUnknown*> sizesOf);

[[nodiscard]] MgErr SetArraySzAndInflateNewEltTDR(const TDR& element, int32_t dimensions, UHandle* array, uint32_t count);
[[nodiscard]] MgErr ArrayResizeTDR(const TDR& element, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf);
[[nodiscard]] MgErr ArrayInterfaceResizeTDR(const TDR& element, int32_t dimensions, IUnknown** filledSlot, OrNull<IUnknown*> sizesOf);

inline int32_t* SizesIn(UHandle array) { return reinterpret_cast<int32_t*>(*array); }
constexpr bool IsDimensionCount(int32_t dimensions) { return dimensions > 0 && uint32_t(dimensions) <= kMaxDimensions; }

constexpr uint32_t RoundedArrayCount(uint32_t count, int32_t eltSize)  // returns 0 if the count is too large
{
    const uint32_t granule = eltSize <= 8 ? 32 : eltSize <= 128 ? 8 : eltSize <= 4096 ? 4 : 1;
    return (count + granule - 1) & -granule;
}

MgErr ResizeVector(uint32_t eltSize, uint32_t headerSize, UHandle* array, uint32_t count);  // for FlatVectorResize and LStrHandleResize

// Enlarges an array by a single number if its block has room. This is the most frequent case, and a function call
// would take longer than the work itself.
template <uint32_t kEltSize> inline bool GrowsByOne(uint32_t headerSize, UHandle array, uint32_t count)
{
    const uint32_t oldCount = *SizesIn(array), size = headerSize + RoundedArrayCount(count, kEltSize) * kEltSize;
    if ((count - oldCount - 1) | (HeaderOf(*array)->size - size))
        return false;
    *SizesIn(array) = count;
    std::memset(*array + headerSize + oldCount * kEltSize, 0, kEltSize);
    return true;
}

inline MgErr FlatVectorResize(uint32_t eltSize, uint32_t headerSize, UHandle* array, OrNull<UHandle> sizeOf)
{
    const uint32_t count = sizeOf ? *SizesIn(sizeOf) : 0;
    if (*array && (eltSize == 4 ? GrowsByOne<4>(headerSize, *array, count) : eltSize == 8 && GrowsByOne<8>(headerSize, *array, count)))
        return kNoErr;
    return ResizeVector(eltSize, headerSize, array, count);
}

inline MgErr LStrHandleResize(LStrHandle* string, int32_t length)
{
    const auto array = reinterpret_cast<UHandle*>(string);
    return *array && GrowsByOne<1>(kLStrHeader, *array, uint32_t(length)) ? kNoErr : ResizeVector(1, kLStrHeader, array, uint32_t(length));
}
