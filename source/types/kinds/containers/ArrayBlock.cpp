/*
 * Computes the layout of an array's block, a header of dimension sizes followed by the elements,
 * and changes the number of elements. Resize passes on to Cut or Add. Add clears the new elements,
 * gives them default values through InflateElements where needed, and uses Cut to undo itself if
 * that fails.
 */
#include "types/kinds/containers/ArrayBlock.h"
#include "core/memory/MemoryManager.h"
#include "types/core/descriptors/TDTypeCode.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDVoid.h"
#include <algorithm>

// td must be initialized before offset and size, which read it. The header takes 4 bytes per
// dimension, aligned for the element type.
ArrayBlock::ArrayBlock(OrNull<const TDImp*> element, int32_t dimensions)
    : td(element ? element : GetVoidTD().GetTDImpPtr().Get()), offset(td->AlignDatumCore(4 * dimensions, nullptr)),
      size(td->DataSizeCore(nullptr)), holdHandles(size && td->DataShape(kShapeHoldsHandles))
{
}

bool ArrayBlock::HasRoomFor(OrNull<UHandle> array, uint32_t count) const
{
    if (!array)
        return count == 0;
    const uint32_t blockSize = DSGetHandleSize(array);
    // The division drops leftover bytes: with offset 4 and size 8, a block of 20 to 27 bytes has
    // room for exactly 2.
    return blockSize >= offset && (size == 0 || (blockSize - offset) / size == count);
}

MgErr ArrayBlock::Resize(UHandle* array, uint32_t oldCount, uint32_t count, bool keepHeader, NewElements made) const
{
    if (!Fits(count))
        return kMemErr;
    // A null array that needs a header goes on to Add even for 0 elements.
    if (count == oldCount && (*array || !keepHeader))
        return kNoErr;
    return *array && count < oldCount ? Cut(*array, oldCount, count, keepHeader) : Add(array, oldCount, count, made);
}

// Releases the elements while they are still inside the block; what they hold couldn't be reached
// once it has shrunk.
MgErr ArrayBlock::Cut(UHandle array, uint32_t oldCount, uint32_t count, bool keepHeader) const
{
    (void)ReleaseData(*td, At(array, count), oldCount - count);  // oldCount is always larger than count
    if (!count && !keepHeader)
        ClearMem(*array, offset);
    return DSSetHandleSize(array, BlockSize(count));
}

MgErr ArrayBlock::Add(UHandle* array, uint32_t oldCount, uint32_t count, NewElements made) const
{
    if (*array) {
        if (const MgErr err = DSSetHandleSize(*array, BlockSize(count)))
            return err;
        ClearMem(At(*array, oldCount), (count - oldCount) * size);
    } else if (!(*array = DSNewHClr(BlockSize(count)))) {
        return kMemErr;
    }
    if (made == kToBeRead || !size || IsBasicNumericCode(td->GetTypeCode()) || !EltNeedsInflate(TDR(td)))
        return kNoErr;
    const MgErr err = InflateElements(*td, At(*array, oldCount), count - oldCount, kForNewDatum);
    if (err)
        (void)Cut(*array, count, oldCount, true);  // its result is ignored: the caller needs the first error
    return err;
}

// Sets elements to their default value. If that of the first one is all zeros, the others are
// left as they are: there may be millions of them.
MgErr InflateElements(const TDImp& element, uint8_t* first, uint32_t count, InflateKeep keep)
{
    const int32_t size = element.DataSizeCore(nullptr);
    for (uint32_t i = 0; i < count; i++) {
        if (const MgErr err = element.InflateDefData(first + i * size, keep, kClearsFirst))
            return err;
        // Stopping early counts on the other elements being zero already, as Add leaves them.
        if (i == 0 && !keep && std::all_of(first, first + size, [](uint8_t byte) { return !byte; }))
            break;
    }
    return kNoErr;
}
