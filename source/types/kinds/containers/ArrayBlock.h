// The memory block of an array: the position of its elements, its room for them, and changes of their number.
// ArrayData.h has functions for whole arrays, whose types it knows.
#pragma once
#include "types/kinds/containers/TDArrayBase.h"

struct ArrayBlock {
    ArrayBlock(OrNull<const TDImp*> element, int32_t dimensions);
    explicit ArrayBlock(const TDArrayBaseImp& td) : ArrayBlock(td.GetEltTDImpPtr().Get(), td.NumDims()) {}

    uint8_t* At(UHandle array, uint32_t position) const { return *array + offset + position * size; }
    bool Fits(uint32_t count) const { return size == 0 || count < 0x40000000u / size; }
    uint32_t BlockSize(uint32_t count) const { return offset + count * size; }
    // Returns whether the block has room for exactly `count` elements, as the blocks of bounded and fixed arrays
    // have.
    bool HasRoomFor(OrNull<UHandle> array, uint32_t count) const;

    // Changes the number of elements. Removed elements are released. New ones get their default value, or stay zero
    // with kToBeRead, for callers that read them next. The caller must store the sizes of the dimensions. An empty
    // array stays null unless `keepHeader` is true, which makes room for the sizes.
    enum NewElements { kDefault, kToBeRead };
    [[nodiscard]] MgErr Resize(UHandle* array, uint32_t oldCount, uint32_t count, bool keepHeader, NewElements made = kDefault) const;

    const TDImp* td;     // never null
    uint32_t offset;     // of the first element
    uint32_t size;
    // Always false for elements without data, of which there may be a billion.
    bool holdHandles;

private:
    MgErr Cut(UHandle array, uint32_t oldCount, uint32_t count, bool keepHeader) const;
    MgErr Add(UHandle* array, uint32_t oldCount, uint32_t count, NewElements made) const;
};

// Gives `count` consecutive elements their default value. For kForNewDatum, their memory must be zeroed.
[[nodiscard]] MgErr InflateElements(const TDImp& element, uint8_t* first, uint32_t count, InflateKeep keep);
