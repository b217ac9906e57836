// Arrays whose number of elements compiled code changes: every node that makes an array gives its output the right size
// before it writes the elements.
//
// No array takes 1 GB or more: kMemErr, and nothing has changed. A failure to get memory changes nothing either.
// Sources of sizes are other arrays; null is an empty one.
#pragma once
#include "core/IUnknown.h"
#include "core/memory/HandleData.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"
#include "types/kinds/containers/TDArrayBase.h"
#include <cstring>

// Elements without handles, by their size and the offset of the first. Blocks have room to spare (RoundUpArrayEltNum),
// so that growing by single elements is cheap; what lies behind the last element is zero. An empty array is null, unless
// it has sizes to keep, such as 0 by 5.
inline MgErr FlatVectorResize(uint32_t eltSize, uint32_t headerSize, UHandle* array, OrNull<UHandle> sizeOf);
OUTSIDE_API MgErr FlatVectorResize2(uint32_t eltSize, uint32_t headerSize, UHandle* array, OrNull<UHandle> sizeOfA, OrNull<UHandle> sizeOfB);  // the shorter one's
inline MgErr LStrHandleResize(LStrHandle* string, int32_t length);
MgErr FlatArrayResize(uint32_t eltSize, uint32_t headerSize, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf);
OUTSIDE_API MgErr FlatArrayResize2(uint32_t eltSize, uint32_t headerSize, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOfA, OrNull<UHandle> sizesOfB);
// The sizes of the dimensions are the caller's. Keep: a block for no elements. Without a header, blocks have no room to spare.
MgErr FlatHandleResize(uint32_t eltSize, uint32_t headerSize, UHandle* array, uint32_t count, Bool32 keep);
uint32_t RoundUpArrayEltNum(uint32_t count, int32_t eltSize);

// Numbers by their type code, with or without its attribute. The sizes are the caller's; no block is ever disposed of.
MgErr NumericArrayResize(NumberTypeCode numberCode, int32_t dimensions, UHandle* array, uint32_t count);

// Elements of any type, by the entry of a type map: those cut off are released, new ones get their default value where
// zeros are none. The first two leave the sizes to the caller.
MgErr SetArraySizeDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, UHandle* array, uint32_t count, Bool32 keep);
MgErr SetArraySzAndInflateNewEltDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, UHandle* array, uint32_t count);
MgErr ArrayResizeDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf);
MgErr VectorResizeRT(const DSTM* map, int32_t elementTmi, UHandle* array, OrNull<UHandle> sizeOf);
// Of the arrays behind two objects. Both have to own a whole array: else the query's error.
MgErr ArrayInterfaceResizeDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, IUnknown** filledSlot, OrNull<IUnknown*> sizesOf);

[[nodiscard]] MgErr SetArraySzAndInflateNewEltTDR(const TDR& element, int32_t dimensions, UHandle* array, uint32_t count);
[[nodiscard]] MgErr ArrayResizeTDR(const TDR& element, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf);
[[nodiscard]] MgErr ArrayInterfaceResizeTDR(const TDR& element, int32_t dimensions, IUnknown** filledSlot, OrNull<IUnknown*> sizesOf);

inline int32_t* SizesIn(UHandle array) { return reinterpret_cast<int32_t*>(*array); }
constexpr bool IsDimensionCount(int32_t dimensions) { return dimensions > 0 && uint32_t(dimensions) <= kMaxDimensions; }

constexpr uint32_t RoundedArrayCount(uint32_t count, int32_t eltSize)  // impossible counts become 0
{
    const uint32_t granule = eltSize <= 8 ? 32 : eltSize <= 128 ? 8 : eltSize <= 4096 ? 4 : 1;
    return (count + granule - 1) & -granule;
}

MgErr ResizeVector(uint32_t eltSize, uint32_t headerSize, UHandle* array, uint32_t count);  // for the two below

// Most arrays grow by a single number, in a block that has room for it. Any call would take longer than that.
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
