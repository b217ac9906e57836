// Sorts and searches arrays whose element size is known only at run time.
#pragma once
#include "core/MgErr.h"
#include "platform/OrNull.h"
#include "platform/OutsideApi.h"

// Returns a negative number, 0 or a positive number, like a - b.
using CompareProc = int32_t (*)(const void* a, const void* b);
using CompareExProc = int32_t (*)(const void* a, const void* b, void* context);

extern "C" {
// Sort the array in place; equal elements may change their order. stride is the distance between two elements of size
// bytes.
OUTSIDE_API void QSort(void* base, int32_t count, int32_t size, CompareProc compare);
void QSort2(void* base, int32_t count, int32_t size, int32_t stride, CompareProc compare);
OUTSIDE_API void QSortEx(void* base, int32_t count, int32_t size, CompareExProc compare, OrNull<void*> argument);
void QSort2Ex(void* base, int32_t count, int32_t size, int32_t stride, CompareExProc compare, OrNull<void*> argument);

// Return the index of an element equal to the key, or the complement (~) of the index at which the key belongs. The
// key is the first argument of the comparison.
OUTSIDE_API int32_t BinSearch(const void* base, int32_t count, int32_t size, const void* key, CompareProc compare);
int32_t BinSearchEx(const void* base, int32_t count, int32_t size, const void* key, CompareExProc compare, OrNull<void*> argument);

int32_t CmpToCmpEx(const void* a, const void* b, void* compare);  // calls the CompareProc that is passed as its last argument
int32_t CompareInt32s(const void* a, const void* b);
OUTSIDE_API int32_t CompareInt32sEx(const void* a, const void* b, OrNull<void*> argument);

// Exchange size bytes in steps of 4, 2 or 1 bytes. A remainder shorter than a step isn't exchanged.
void ExchgL(void* a, void* b, int32_t size);
void ExchgW(void* a, void* b, int32_t size);
void ExchgB(void* a, void* b, int32_t size);
}
