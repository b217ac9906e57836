// The block of an array: where its elements lie, whether it has room for them, and how their number changes. ArrayData.h
// has the operations on whole arrays, which know their types.
#pragma once
#include "types/kinds/containers/TDArrayBase.h"

struct ArrayBlock {
    ArrayBlock(OrNull<const TDImp*> element, int32_t dimensions);
    explicit ArrayBlock(const TDArrayBaseImp& td) : ArrayBlock(td.GetEltTDImpPtr().Get(), td.NumDims()) {}

    uint8_t* At(UHandle array, uint32_t position) const { return *array + offset + position * size; }
    bool Fits(uint32_t count) const { return size == 0 || count < 0x40000000u / size; }
    uint32_t BlockSize(uint32_t count) const { return offset + count * size; }
    // Whether the block has room for just so many elements, as bounded and fixed arrays have.
    bool HasRoomFor(OrNull<UHandle> array, uint32_t count) const;

    // Elements that are cut off are released, new ones get their default value, or stay zero for whoever reads them next. The
    // sizes in the block are the caller's; an empty array stays null unless keepHeader asks for a place for them.
    enum NewElements { kDefault, kToBeRead };
    [[nodiscard]] MgErr Resize(UHandle* array, uint32_t oldCount, uint32_t count, bool keepHeader, NewElements made = kDefault) const;

    const TDImp* td;     // never null
    uint32_t offset;     // of the first one
    uint32_t size;
    bool holdHandles;    // there may be a billion elements without data: those hold nothing

private:
    MgErr Cut(UHandle array, uint32_t oldCount, uint32_t count, bool keepHeader) const;
    MgErr Add(UHandle* array, uint32_t oldCount, uint32_t count, NewElements made) const;
};

// The default value of so many elements, one after the other. Without keep their memory is zero.
[[nodiscard]] MgErr InflateElements(const TDImp& element, uint8_t* first, uint32_t count, bool keep);
