// Changes the order of an array's elements. Only their bytes move, so handles inside the elements remain valid.
#pragma once
#include "types/kinds/containers/TDSubArray.h"

void ReverseArray(int32_t count, void* first, int32_t eltSize);
// Moves each element shift places towards the end, and from the end on to the start. A negative shift moves elements
// towards the start.
void RotateArray(int32_t shift, int32_t count, void* first, int32_t eltSize);
void RotateSubArray(int32_t shift, const SubArray* vectorView, int32_t eltSize);  // the view must have one dimension

// Swap the rows and columns of an array with two dimensions. Return kMemErr if memory is exhausted: TransposeArray
// then changes nothing, while the matrices become 0 by 0.
MgErr TransposeArray(OrNull<UHandle> matrix, int32_t eltSize);
MgErr RTTransposeMatrix_Real(OrNull<UHandle*> matrix);
MgErr RTTransposeMatrix_Complex(OrNull<UHandle*> matrix);  // also conjugates the elements

// Swaps the first swappedSize bytes of an element and a value. If the index is outside the array, it is replaced by
// -1.
void VectorSwapReplaceElt(void* first, int32_t eltSize, int32_t swappedSize, int32_t count, int32_t* indexInOut, void* value);
