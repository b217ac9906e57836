// Array data: counting elements, reaching them and changing their number. Compiled code works on the same blocks.
//
// No array takes 1 GB or more. The counting functions return 0 and set *overflow if a size is negative or the product
// of the sizes needs more than 30 bits. `overflow` may be null.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/containers/ArrayBlock.h"
#include "types/kinds/containers/TDArray.h"

int32_t AbsBitLength(int32_t value);  // returns the number of significant bits of the magnitude
int32_t NArrayElts(int32_t dimensions, const int32_t* sizes, OrNull<Bool32*> overflow);
int32_t NSubArrayElts(int32_t dimensions, const StridedDimension* dimension, OrNull<Bool32*> overflow);
// Returns how many 16-bit words the booleans take when each row starts a new word.
int32_t NPackedBoolWords(int32_t dimensions, const int32_t* sizes, OrNull<Bool32*> overflow);
// Returns 0 unless all dimensions have a fixed size.
CPP_API int32_t FixedArrayEltCount(const TDRArrayBase& td, OrNull<Bool32*> overflow);
// Returns whether the elements form one block of numbers whose flattened form is the block itself. Only views need a
// datum for this; for arrays it may be null.
bool IsFlatArrayTD(const TDImp* td, OrNull<const void*> datum);
inline bool IsFlatArrayTD(const TDR& tdOrNone, OrNull<const void*> datum) { return tdOrNone && IsFlatArrayTD(tdOrNone.GetTDImpPtr().Get(), datum); }
int32_t TDRNumDims(const TDR& td);                                      // returns 0 if the type isn't an array

inline int32_t GetDimensionSize(const uint8_t* block, uint32_t dimension) { return reinterpret_cast<const int32_t*>(block)[dimension]; }
int32_t GetDimStride(const TDR& arrayTD, const uint8_t* block, uint32_t dimension);     // in bytes
int32_t GetEltOffset(const TDR& arrayTD, UHandle array, const int32_t* indices);        // returns bytes from the first element
uint8_t* GetEltPtr(const TDR& arrayTD, UHandle array, const int32_t* indices);

// Change the number of elements. Removed elements are released, new ones get their default value. The sizes of the
// dimensions are not stored. An empty array stays null unless `keepHeader` is true, which makes room for the sizes.
// Return kArgErr if there is no element type or the data are broken, kMemErr if memory is short or there are too many
// elements.
[[nodiscard]] MgErr SetArraySizeFromTDPtr(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, uint32_t count, bool keepHeader,
                                          ArrayBlock::NewElements made = ArrayBlock::kDefault);
[[nodiscard]] MgErr SetArraySizeFromTDR(const TDR& nonArrayElement, int32_t dimensions, UHandle* array, uint32_t count, bool keepHeader);
// Like SetArraySizeFromTDPtr, but these also store the sizes of the dimensions.
[[nodiscard]] MgErr Set1DArraySizeFromTDR(const TDR& nonArrayElement, UHandle* array, uint32_t count);
// A null `count` makes the array empty.
[[nodiscard]] MgErr TDRVectorResize(const TDR& nonArrayElement, UHandle* array, OrNull<int32_t**> count);
// Gives the array the sizes of `sizesOf`; null makes it empty.
CPP_API [[nodiscard]] MgErr SetArraySizeFromDims(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf);
[[nodiscard]] MgErr SetArraySizes(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, const int32_t* sizes,
                                  ArrayBlock::NewElements made = ArrayBlock::kDefault);

// Returns whether the default value of a new element is anything but zeroed bytes.
bool EltNeedsInflate(const TDR& element);
bool TDContainsBoundedOrFixedData(const TDR& tdOrNone);
// A further test for EltNeedsInflate, for types whose kind can't tell. Start-up sets it. Without one, new elements of
// such types are zeroed.
using NeedsInflateProc = bool (*)(const TDR& element);
void SetNeedsInflateForArrayEltsProc(OrNull<NeedsInflateProc> proc);

// Copies a whole block whose elements hold no handles. Returns kArgErr if there is no destination.
[[nodiscard]] MgErr CopyFlatArray(int32_t headerSize, OrNull<UHandle> source, UHandle* destination, int32_t dimensions, int32_t eltSize);
int32_t FlatSizeTDR(const TDR& td, OrNull<const void*> datum, int32_t version);
// Copies between arrays and views with the same number of dimensions. Elements that the source lacks get their
// default value.
[[nodiscard]] MgErr CopyFixedSizeArrayData(const TDR& destinationArrayTD, const TDR& sourceArrayTD, const void* source, void* destination);
