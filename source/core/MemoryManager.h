// Handles and pointers. One zone serves all: each AZ... call is the DS... call of the same name.
// Any thread may call; a handle's data belongs to its user, who does his own locking.
#pragma once
#include "core/Types.h"

struct MemStatsRec {
    uint32_t freeTotal, freeLargest, freeCount;
    uint32_t allocTotal, allocLargest;
    uint32_t pointerCount, unlockedHandles, lockedHandles;
    uint32_t reserved[4];
};
static_assert(sizeof(MemStatsRec) == 48);

// Null when memory is exhausted. The ...Clr forms fill new bytes with zero.
UHandle DSNewHandle(uint32_t size);
UHandle DSNewHClr(uint32_t size);
void* DSNewPtr(uint32_t size);
void* DSNewPClr(uint32_t size);

// kArgErr: null. Every other pointer is freed.
MgErr DSDisposePtr(void* pointer);
// Null is fine; kHandleErr: not a handle.
MgErr DSDisposeHandle(void* handle);
MgErr DSDisposeHandleAndClear(void* handleVariable);

// 0 for what is no handle, which is also reported.
uint32_t DSGetHandleSize(const void* handle);
// kMemErr: the handle keeps its old data and size. kHandleErr: not a handle.
[[nodiscard]] MgErr DSSetHandleSize(void* handle, uint32_t size);
[[nodiscard]] MgErr DSSetHSzClr(void* handle, uint32_t size);

// These take the address of a handle variable of any type, which may hold null.
[[nodiscard]] MgErr DSSetHandleSizeOrNewHandle(void* handleVariable, uint32_t size);
[[nodiscard]] MgErr DSResizeHandleClr(void* handleVariable, uint32_t size);
[[nodiscard]] MgErr DSSetHandleSizeOrDispose(void* handleVariable, uint32_t size);  // size 0 disposes
[[nodiscard]] MgErr DSCopyBlockToHandle(void* handleVariable, const void* source, uint32_t size);
[[nodiscard]] MgErr DSCopyHandle(void* destinationVariable, const void* sourceHandle);  // null source: disposes
[[nodiscard]] MgErr DSHandToHand(void* handleVariable);  // replaces the handle by a copy of its own
MgErr DSSwapHandles(void* a, void* b);

UHandle DSRecoverHandle(const void* data);
MgErr DSCheckHandle(const void* handle);   // 0 or kHandleErr, never reported
int32_t DSIsValidHandle(const void* handle);
MgErr DSCheckPtr(const void* pointer);
uint32_t DSMaxMem();
MgErr DSMemStats(MemStatsRec* stats);      // 0 or kCorruptErr; null only checks the zone
MgErr DSHeapCheck(int32_t verbose);

void ClearMem(void* data, uint32_t size);
void MoveBlock(const void* source, void* destination, uint32_t size);  // ranges may overlap
void SwapBlock(void* a, void* b, uint32_t size);
int32_t BlockCmp(const void* a, const void* b, uint32_t size);         // difference of the first differing bytes

// A new typed handle: NewHandleOf<Rec>(n) has room for n records, zeroed.
template <class T> T** NewHandleOf(uint32_t count = 1)
{
    return count > UINT32_MAX / sizeof(T) ? nullptr : reinterpret_cast<T**>(DSNewHClr(count * sizeof(T)));
}
