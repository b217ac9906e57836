// The elements of an array in another order. Only bytes move: what the elements hold goes with them.
#pragma once
#include "types/kinds/containers/TDSubArray.h"

void ReverseArray(int32_t count, void* first, int32_t eltSize);
// An element goes shift places towards the end, and from there on from the start; a negative shift is the other way.
void RotateArray(int32_t shift, int32_t count, void* first, int32_t eltSize);  // shift below 0: towards the start
void RotateSubArray(int32_t shift, const SubArray* vectorView, int32_t eltSize);  // with one dimension; shift as above

// Of two dimensions, whose elements begin behind their sizes. kMemErr: the first changes nothing, matrices become 0 by 0.
MgErr TransposeArray(OrNull<UHandle> matrix, int32_t eltSize);
MgErr RTTransposeMatrix_Real(OrNull<UHandle*> matrix);
MgErr RTTransposeMatrix_Complex(OrNull<UHandle*> matrix);  // and conjugates

// An element and a value change places, or as many of their bytes. An index outside becomes -1.
void VectorSwapReplaceElt(void* first, int32_t eltSize, int32_t swappedSize, int32_t count, int32_t* indexInOut, void* value);  // an index outside becomes -1
