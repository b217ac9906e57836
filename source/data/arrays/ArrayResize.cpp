#include "data/arrays/ArrayResize.h"
#include "core/DebugStream.h"
#include "core/memory/HandleData.h"
#include "core/memory/MemoryManager.h"
#include "data/interfaces/ArrayObjects.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/OwnedArray.h"
#include <algorithm>
#include <cstring>

static uint32_t FirstSize(OrNull<UHandle> array) { return array ? *SizesIn(array) : 0; }
static bool Fits(uint32_t count, uint32_t eltSize) { return (uint64_t(count) + 1) * eltSize <= 0x40000000; }

static bool KeepsSizes(int32_t dimensions, const int32_t* sizes)
{
    return dimensions > 1 && std::any_of(sizes, sizes + dimensions, std::identity());
}

// Blocks with room to spare

uint32_t RoundUpArrayEltNum(uint32_t count, int32_t eltSize)
{
    const uint32_t rounded = RoundedArrayCount(count, eltSize);
    if (rounded >= count && rounded - count <= 32)
        return rounded;
    DBG_REPORT(kDWarnInternal, "Algorithm Error in RoundUpArrayEltNum, rounded=" << rounded);
    return count;
}

static MgErr SetBlockSize(UHandle array, uint32_t size)
{
    return DSGetHandleSize(array) == size || GrowHandleInPlace(array, size) ? kNoErr : DSSetHandleSize(array, size);
}

static MgErr NewBlock(UHandle* array, uint32_t size)
{
    *array = DSNewHClr(size);
    return *array ? kNoErr : kMemErr;
}

static uint32_t CountIn(OrNull<UHandle> array, int32_t dimensions) { return array ? NArrayElts(dimensions, SizesIn(array), nullptr) : 0; }

// Changes the number of elements, mostly by moving them to another block. The caller sets the sizes in the
// block.
[[gnu::noinline]] static MgErr ChangeBlock(uint32_t eltSize, uint32_t headerSize, UHandle* array, uint32_t oldCount, uint32_t count, bool keep)
{
    if (!Fits(count, eltSize))
        return kMemErr;
    if (*array ? count == oldCount : !count && !keep)
        return kNoErr;
    if (!count && !keep)
        return DSDisposeHandle(std::exchange(*array, nullptr));
    const uint32_t size = headerSize + RoundedArrayCount(count, eltSize) * eltSize;
    if (!*array)
        return NewBlock(array, size);
    if (const MgErr err = SetBlockSize(*array, size))
        return err;
    const uint32_t kept = headerSize + std::min(oldCount, count) * eltSize;
    ClearMem(**array + kept, size - kept);
    return kNoErr;
}

// Returns whether the array can keep its block when its size changes from `oldCount` to `count` elements.
[[gnu::always_inline]] static inline bool StaysInBlock(uint32_t eltSize, uint32_t headerSize, UHandle array, uint32_t oldCount, uint32_t count)
{
    const uint32_t room = RoundedArrayCount(count, eltSize);
    return room == RoundedArrayCount(oldCount, eltSize) && HeaderOf(*array)->size == headerSize + room * eltSize &&
           count <= room;  // false for sizes that are too large, because they are rounded to 0
}

MgErr ResizeVector(uint32_t eltSize, uint32_t headerSize, UHandle* array, uint32_t count)
{
    const uint32_t oldCount = FirstSize(*array);
    if (*array && StaysInBlock(eltSize, headerSize, *array, oldCount, count)) {
        *SizesIn(*array) = count;
        const uint32_t first = std::min(oldCount, count), end = std::max(oldCount, count);
        ClearMem(**array + headerSize + first * eltSize, (end - first) * eltSize);  // the rest of the block is zero already
        return kNoErr;
    }
    const MgErr err = ChangeBlock(eltSize, headerSize, array, oldCount, count, false);
    if (!err && *array)
        *SizesIn(*array) = count;
    return err;
}

MgErr FlatVectorResize2(uint32_t eltSize, uint32_t headerSize, UHandle* array, OrNull<UHandle> sizeOfA, OrNull<UHandle> sizeOfB)
{
    return ResizeVector(eltSize, headerSize, array, std::min(FirstSize(sizeOfA), FirstSize(sizeOfB)));
}

static MgErr ResizeToSizes(uint32_t eltSize, uint32_t headerSize, int32_t dimensions, UHandle* array, const int32_t* sizes)
{
    int32_t overflow;
    const uint32_t count = NArrayElts(dimensions, sizes, &overflow);
    if (overflow)
        return kMemErr;
    const uint32_t oldCount = CountIn(*array, dimensions);
    const MgErr err = ChangeBlock(eltSize, headerSize, array, oldCount, count, KeepsSizes(dimensions, sizes));
    if (!err && *array)
        MoveBlock(sizes, **array, 4 * dimensions);
    return err;
}


MgErr FlatArrayResize(uint32_t eltSize, uint32_t headerSize, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf)
{
    if (!IsDimensionCount(dimensions))
        return kArgErr;
    return ResizeToSizes(eltSize, headerSize, dimensions, array, sizesOf ? SizesIn(sizesOf) : kNoSizes);
}

MgErr FlatArrayResize2(uint32_t eltSize, uint32_t headerSize, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOfA, OrNull<UHandle> sizesOfB)
{
    if (!sizesOfA || !sizesOfB)
        return FlatArrayResize(eltSize, headerSize, dimensions, array, sizesOfA ? sizesOfA : sizesOfB);
    if (!IsDimensionCount(dimensions))
        return kArgErr;
    int32_t sizes[kMaxDimensions];
    std::transform(SizesIn(sizesOfA), SizesIn(sizesOfA) + dimensions, SizesIn(sizesOfB), sizes, [](int32_t x, int32_t y) { return std::min(x, y); });
    return ResizeToSizes(eltSize, headerSize, dimensions, array, sizes);
}

static MgErr ResizeWithHeader(UHandle array, uint32_t end, uint32_t size)
{
    // The number of dimensions isn't known here, so everything in the old block may be elements.
    const uint32_t kept = std::min(DSGetHandleSize(array), end);
    if (const MgErr err = SetBlockSize(array, size))
        return err;
    ClearMem(*array + kept, size - kept);
    return kNoErr;
}

MgErr FlatHandleResize(uint32_t eltSize, uint32_t headerSize, UHandle* array, uint32_t count, Bool32 keep)
{
    if (!Fits(count, eltSize))
        return kMemErr;
    if (!count && !keep)
        return DSDisposeHandle(std::exchange(*array, nullptr));
    const uint32_t end = headerSize + count * eltSize;
    const uint32_t size = headerSize ? headerSize + RoundUpArrayEltNum(count, eltSize) * eltSize : end;
    if (!*array)
        return NewBlock(array, size);
    return headerSize ? ResizeWithHeader(*array, end, size) : DSSetHSzClr(*array, size);
}

// Numbers

MgErr NumericArrayResize(NumberTypeCode numberCode, int32_t dimensions, UHandle* array, uint32_t count)
{
    const uint32_t eltSize = IsBasicNumericCode(numberCode) ? NumSize(numberCode) : 0;
    if (!eltSize || !IsDimensionCount(dimensions))
        return kArgErr;
    if (!Fits(count, eltSize))
        return kMemErr;
    int32_t overflow = 0;
    const uint32_t oldCount = *array ? NArrayElts(dimensions, SizesIn(*array), &overflow) : 0;
    if (overflow) {
        DBG_REPORT(kDWarn, "SetArraySizeFromTDR: array too large? nstrt=" << oldCount);
        return kArgErr;
    }
    const uint32_t alignment = std::min(eltSize, 8u);
    const uint32_t headerSize = (4 * dimensions + alignment - 1) & -alignment;
    const uint32_t size = headerSize + count * eltSize;
    if (!*array)
        return NewBlock(array, size);
    if (const MgErr err = SetBlockSize(*array, size))
        return err;
    if (count > oldCount)
        ClearMem(**array + headerSize + oldCount * eltSize, (count - oldCount) * eltSize);
    return kNoErr;
}

// Elements of any type

MgErr SetArraySzAndInflateNewEltTDR(const TDR& element, int32_t dimensions, UHandle* array, uint32_t count)
{
    const uint32_t oldCount = CountIn(*array, dimensions);
    const uint32_t oldSize = *array ? DSGetHandleSize(*array) : 0;
    if (const MgErr err = SetArraySizeFromTDR(element, dimensions, array, count, false))
        return err;
    if (count <= oldCount || !*array || EltNeedsInflate(element))
        return kNoErr;
    uint8_t* const first = **array + element.AlignDatum(4 * dimensions) + oldCount * element.DataSize();
    const MgErr err = InflateElements(*element.GetTDImpPtr(), first, count - oldCount, kForNewDatum);
    if (err) {
        (void)ReleaseData(element, first, count - oldCount);
        (void)DSSetHandleSizeOrDispose(array, oldSize);  // the caller needs only the first error
    }
    return err;
}

MgErr ArrayResizeTDR(const TDR& element, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf)
{
    if (!IsDimensionCount(dimensions))
        return kArgErr;
    const int32_t* sizes = sizesOf ? SizesIn(sizesOf) : kNoSizes;
    int32_t overflow;
    const uint32_t count = NArrayElts(dimensions, sizes, &overflow);
    if (overflow)
        return kMemErr;
    const MgErr err = SetArraySizeFromTDR(element, dimensions, array, count, KeepsSizes(dimensions, sizes));
    if (!err && *array)
        MoveBlock(sizes, **array, 4 * dimensions);
    return err;
}

MgErr SetArraySizeDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, UHandle* array, uint32_t count, Bool32 keep)
{
    return SetArraySizeFromTDR(map->GetTME(elementTmi).GetTD(), dimensions, array, count, keep);
}

MgErr SetArraySzAndInflateNewEltDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, UHandle* array, uint32_t count)
{
    return SetArraySzAndInflateNewEltTDR(map->GetTME(elementTmi).GetTD(), dimensions, array, count);
}

MgErr ArrayResizeDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf)
{
    return ArrayResizeTDR(map->GetTME(elementTmi).GetTD(), dimensions, array, sizesOf);
}

MgErr VectorResizeRT(const DSTM* map, int32_t elementTmi, UHandle* array, OrNull<UHandle> sizeOf)
{
    return Set1DArraySizeFromTDR(map->GetTME(elementTmi).GetTD(), array, FirstSize(sizeOf));
}

// Arrays behind objects

static MgErr ErrorOf(const OwnedArray& array)
{
    if (array.GetError())
        DBG_REPORT(kDWarnInternal, "ArrayResize : We can currently only handle CJQArray interface types");
    return array.GetError();
}

MgErr ArrayInterfaceResizeTDR(const TDR& element, int32_t dimensions, IUnknown** filledSlot, OrNull<IUnknown*> sizesOf)
{
    if (!filledSlot || !*filledSlot || !IsDimensionCount(dimensions))
        return kArgErr;
    OwnedArray target(*filledSlot), source(sizesOf);
    MgErr err = ErrorOf(target);
    if (!err && sizesOf)
        err = ErrorOf(source);
    if (!err)
        err = SetArrayElementType(*filledSlot, dimensions, element);
    if (err)
        return err;
    UHandle* const slot = target.GetSlot();
    const UHandle sizes = *source.GetSlot();
    // Elements without a known type aren't released: strings among them also belong to other owners.
    if (HasUndescribedElements(*filledSlot) && CountIn(*slot, dimensions) > CountIn(sizes, dimensions))
        return FlatArrayResize(element.DataSize(), element.AlignDatum(4 * dimensions), dimensions, slot, sizes);
    return ArrayResizeTDR(element, dimensions, slot, sizes);
}

MgErr ArrayInterfaceResizeDSTM(const DSTM* map, int32_t elementTmi, int32_t dimensions, IUnknown** filledSlot, OrNull<IUnknown*> sizesOf)
{
    return ArrayInterfaceResizeTDR(map->GetTME(elementTmi).GetTD(), dimensions, filledSlot, sizesOf);
}
