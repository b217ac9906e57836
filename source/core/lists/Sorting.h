// Sorting and searching arrays of elements of any size, for callers that know the size only at run time.
#pragma once
#include "core/MgErr.h"
#include "platform/OrNull.h"
#include "platform/OutsideApi.h"

// Negative, 0 or positive, as in a - b.
using CompareProc = int32_t (*)(const void* a, const void* b);
using CompareExProc = int32_t (*)(const void* a, const void* b, void* context);

extern "C" {
// In place and not stable. The distance is that between two elements of size bytes.
OUTSIDE_API void QSort(void* base, int32_t count, int32_t size, CompareProc compare);
void QSort2(void* base, int32_t count, int32_t size, int32_t stride, CompareProc compare);
OUTSIDE_API void QSortEx(void* base, int32_t count, int32_t size, CompareExProc compare, OrNull<void*> argument);
void QSort2Ex(void* base, int32_t count, int32_t size, int32_t stride, CompareExProc compare, OrNull<void*> argument);

// The index of an equal element, or the one's complement of where the key belongs. The key is the first argument
// of the comparison.
OUTSIDE_API int32_t BinSearch(const void* base, int32_t count, int32_t size, const void* key, CompareProc compare);
int32_t BinSearchEx(const void* base, int32_t count, int32_t size, const void* key, CompareExProc compare, OrNull<void*> argument);

int32_t CmpToCmpEx(const void* a, const void* b, void* compare);  // calls the CompareProc that it is given
int32_t CompareInt32s(const void* a, const void* b);
OUTSIDE_API int32_t CompareInt32sEx(const void* a, const void* b, OrNull<void*> argument);

// Exchange size bytes in steps of 4, 2 or 1; a rest of less than a step stays.
// size: a multiple of 4.
void ExchgL(void* a, void* b, int32_t size);
void ExchgW(void* a, void* b, int32_t sizeMultipleOf2);
void ExchgB(void* a, void* b, int32_t size);
}
