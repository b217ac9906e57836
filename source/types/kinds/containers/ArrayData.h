// Array data: counting and reaching elements, and changing their number. Compiled code works on the same blocks.
//
// No array takes 1 GB or more. Counts are 0 with *overflow set where sizes are negative or their product needs more
// than 30 bits; overflow may be null.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/containers/ArrayBlock.h"
#include "types/kinds/containers/TDArray.h"

int32_t AbsBitLength(int32_t value);  // significant bits of the magnitude
int32_t NArrayElts(int32_t dimensions, const int32_t* sizes, OrNull<Bool32*> overflow);
int32_t NSubArrayElts(int32_t dimensions, const StridedDimension* dimension, OrNull<Bool32*> overflow);
// The 16-bit words that booleans take when each row is packed into words of its own.
int32_t NPackedBoolWords(int32_t dimensions, const int32_t* sizes, OrNull<Bool32*> overflow);
OUTSIDE_API int32_t FixedArrayEltCount(const TDRArrayBase& td, OrNull<Bool32*> overflow);  // 0 unless all dimensions are fixed
// Whether the elements are one block of numbers that flattens to itself. Of a view the datum tells; an array needs none.
bool IsFlatArrayTD(const TDImp* td, OrNull<const void*> datum);
inline bool IsFlatArrayTD(const TDR& tdOrNone, OrNull<const void*> datum) { return tdOrNone && IsFlatArrayTD(tdOrNone.GetTDImpPtr().Get(), datum); }
int32_t TDRNumDims(const TDR& td);                                      // 0 for what is no array

inline int32_t GetDimensionSize(const uint8_t* block, uint32_t dimension) { return reinterpret_cast<const int32_t*>(block)[dimension]; }
int32_t GetDimStride(const TDR& arrayTD, const uint8_t* block, uint32_t dimension);     // in bytes
int32_t GetEltOffset(const TDR& arrayTD, UHandle array, const int32_t* indices);        // from the first element
uint8_t* GetEltPtr(const TDR& arrayTD, UHandle array, const int32_t* indices);

// Change the number of elements: those cut off are released, new ones get their default value. They do not store the
// sizes of the dimensions. An empty array stays null, unless keepHeader asks for the sizes to have a place.
// kArgErr: no element type, or broken data; kMemErr: also too many elements.
[[nodiscard]] MgErr SetArraySizeFromTDPtr(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, uint32_t count, bool keepHeader,
                                          ArrayBlock::NewElements made = ArrayBlock::kDefault);
[[nodiscard]] MgErr SetArraySizeFromTDR(const TDR& nonArrayElement, int32_t dimensions, UHandle* array, uint32_t count, bool keepHeader);
// These store the sizes as well.
[[nodiscard]] MgErr Set1DArraySizeFromTDR(const TDR& nonArrayElement, UHandle* array, uint32_t count);
[[nodiscard]] MgErr TDRVectorResize(const TDR& nonArrayElement, UHandle* array, OrNull<int32_t**> count);  // null: 0
OUTSIDE_API [[nodiscard]] MgErr SetArraySizeFromDims(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf);  // null: empty
[[nodiscard]] MgErr SetArraySizes(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, const int32_t* sizes,
                                  ArrayBlock::NewElements made = ArrayBlock::kDefault);

// Whether a new element needs more than zeroed bytes for its default value.
bool EltNeedsInflate(const TDR& element);
bool TDContainsBoundedOrFixedData(const TDR& tdOrNone);
// Asked for what the kinds cannot know; start-up sets it. Null: such elements need none.
using NeedsInflateProc = bool (*)(const TDR& element);
void SetNeedsInflateForArrayEltsProc(OrNull<NeedsInflateProc> proc);

// A copy of a whole block whose elements hold no handles. kArgErr: no destination
[[nodiscard]] MgErr CopyFlatArray(int32_t headerSize, OrNull<UHandle> source, UHandle* destination, int32_t dimensions, int32_t eltSize);
int32_t FlatSizeTDR(const TDR& td, OrNull<const void*> datum, int32_t version);
// Between arrays and views of equally many dimensions: elements that the source lacks get their default value.
[[nodiscard]] MgErr CopyFixedSizeArrayData(const TDR& destinationArrayTD, const TDR& sourceArrayTD, const void* source, void* destination);
