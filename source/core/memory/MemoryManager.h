// Handles and pointers. One zone serves all: each AZ... call is the DS... call of the same name.
// Any thread may call; a handle's data belongs to its user, who does his own locking.
// External code calls all of these by name.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

// The address of a variable for a handle of any type. The variable may hold null.
using HandleVariable = void*;

class IServiceObject;

struct MemStatsRec {
    uint32_t freeTotal, freeLargest, freeCount;
    uint32_t allocTotal, allocLargest;
    uint32_t pointerCount, unlockedHandles, lockedHandles;
    uint32_t reserved[4];
};
static_assert(sizeof(MemStatsRec) == 48);

struct MemCounters {
    uint32_t newHandles, newPointers, resizes, moves;
};

extern "C" {

// Null when memory is exhausted. The ...Clr forms fill new bytes with zero.
UHandle DSNewHandle(uint32_t size);
UHandle DSNewHClr(uint32_t size);
void* DSNewPtr(uint32_t size);
void* DSNewPClr(uint32_t size);

// kArgErr: null. Every other pointer is freed.
MgErr DSDisposePtr(void* pointer);
// Null is fine; kHandleErr: not a handle.
MgErr DSDisposeHandle(OrNull<void*> handle);
MgErr DSDisposeHandleAndClear(HandleVariable handleVariable);

// 0 for what is no handle, which is also reported.
uint32_t DSGetHandleSize(const void* handle);
// kMemErr: the handle keeps its old data and size. kHandleErr: not a handle.
[[nodiscard]] MgErr DSSetHandleSize(void* handle, uint32_t size);
[[nodiscard]] MgErr DSSetHSzClr(void* handle, uint32_t size);

// These take the address of a handle variable of any type, which may hold null.
[[nodiscard]] MgErr DSSetHandleSizeOrNewHandle(HandleVariable handleVariable, uint32_t size);
[[nodiscard]] MgErr DSResizeHandleClr(HandleVariable handleVariable, uint32_t size);
[[nodiscard]] MgErr DSSetHandleSizeOrDispose(HandleVariable handleVariable, uint32_t size);  // size 0 disposes
[[nodiscard]] MgErr DSCopyBlockToHandle(HandleVariable handleVariable, OrNull<const void*> source, uint32_t size);  // source null: only for size 0
[[nodiscard]] MgErr DSCopyHandle(HandleVariable destinationVariable, OrNull<const void*> sourceHandle);  // null source: disposes
// Replaces the handle by a copy of its own, or by null on failure; the old one still belongs to whoever
// else holds it.
[[nodiscard]] MgErr DSHandToHand(HandleVariable handleVariable);
MgErr DSSwapHandles(void* handleA, void* handleB);  // they exchange their data

UHandle DSRecoverHandle(const void* dataOfHandle);  // looks through every handle; null, reported, when none has it
MgErr DSCheckHandle(const void* handle);  // 0 or kHandleErr, never reported
int32_t DSIsValidHandle(OrNull<const void*> handle);
MgErr DSCheckPtr(const void* pointer);  // only null is wrong
uint32_t DSMaxMem();
MgErr DSMemStats(OrNull<MemStatsRec*> stats);  // 0 or kCorruptErr; null only checks the zone
// The same, word by word; each may be null.
MgErr DSMemStats2(OrNull<uint32_t*> freeTotal, OrNull<uint32_t*> freeLargest, OrNull<uint32_t*> freeCount, OrNull<uint32_t*> allocTotal,
                  OrNull<uint32_t*> allocLargest, OrNull<uint32_t*> pointerCount, OrNull<uint32_t*> unlockedHandles,
                  OrNull<uint32_t*> lockedHandles, OrNull<uint32_t*> reserved0, OrNull<uint32_t*> reserved1, OrNull<uint32_t*> reserved2,
                  OrNull<uint32_t*> reserved3);
MgErr DSHeapCheck(Bool32 verbose);

OUTSIDE_API UHandle AZNewHandle(uint32_t size);
OUTSIDE_API UHandle AZNewHClr(uint32_t size);
OUTSIDE_API void* AZNewPtr(uint32_t size);
OUTSIDE_API void* AZNewPClr(uint32_t size);
OUTSIDE_API MgErr AZDisposePtr(void* pointer);
OUTSIDE_API MgErr AZDisposeHandle(OrNull<void*> handle);
OUTSIDE_API uint32_t AZGetHandleSize(const void* handle);
OUTSIDE_API [[nodiscard]] MgErr AZSetHandleSize(void* handle, uint32_t size);
OUTSIDE_API [[nodiscard]] MgErr AZSetHSzClr(void* handle, uint32_t size);
OUTSIDE_API [[nodiscard]] MgErr AZHandToHand(HandleVariable handleVariable);
OUTSIDE_API UHandle AZRecoverHandle(const void* dataOfHandle);
OUTSIDE_API MgErr AZCheckHandle(const void* handle);
OUTSIDE_API MgErr AZCheckPtr(const void* pointer);
OUTSIDE_API uint32_t AZMaxMem();
OUTSIDE_API MgErr AZMemStats(OrNull<MemStatsRec*> stats);
OUTSIDE_API MgErr AZHeapCheck(Bool32 verbose);

// Handles are never locked or purged here: these only check them.
OUTSIDE_API MgErr AZHLock(void* handle);
OUTSIDE_API MgErr AZHUnlock(void* handle);
OUTSIDE_API void AZHPurge(void* handle);
OUTSIDE_API void AZHNoPurge(void* handle);

void ClearMem(void* data, uint32_t size);
void MoveBlock(OrNull<const void*> source, void* destination, uint32_t size);  // ranges may overlap; source null: only for size 0
void SwapBlock(void* a, void* b, uint32_t size);
int32_t BlockCmp(const void* a, const void* b, uint32_t size);         // difference of the first differing bytes

}  // extern "C"

// Settings; each may change at any time.
void MemSetMemoryChecking(bool on);           // checks the zone's own lists at every allocation
void MemSetCheckHighWaterMarks(bool on);      // handles never shrink
void ToggleMemoryChecking();
void DoHeapCheck();                           // a verbose check with memory checking switched over
OUTSIDE_API int32_t MemIsInited();
// For services that end: threads of outside libraries run, which may use whatever a service has at any moment. Whoever has heard so once
// leaves it all, and so do those behind him, until memory is started anew.
bool MustLeaveAllToOthers();
void MemSetCounters(OrNull<const MemCounters*> counters);  // these two do nothing for null
void MemGetCounters(OrNull<MemCounters*> counters);

// Called, without any lock, with the size that could not be allocated. Null restores one that does nothing.
using MemFullProc = void (*)(uint32_t size);
void MemSetFullProc(OrNull<MemFullProc> proc);
// Called with 0 before the zone's lock is asked for and with 1 once it is held, not at its release.
using MemMutexAccessProc = void (*)(int32_t held);
void MemSetMutexAccessProc(OrNull<MemMutexAccessProc> proc);

IServiceObject* MemoryManagerService();

// A new typed handle: NewHandleOf<Rec>(n) has room for n records, zeroed.
template <class T> T** NewHandleOf(uint32_t count = 1)
{
    return count > UINT32_MAX / sizeof(T) ? nullptr : reinterpret_cast<T**>(DSNewHClr(count * sizeof(T)));
}
