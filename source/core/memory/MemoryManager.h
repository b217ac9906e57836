// Handles and pointers. There is only one zone: each AZ... call does what the DS... call of the same name does. Any
// thread may call these functions; users of a handle's data lock it themselves. External code calls these functions
// by name.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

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

// Return null if memory is exhausted. The ...Clr functions fill new bytes with zero.
UHandle DSNewHandle(uint32_t size);
UHandle DSNewHClr(uint32_t size);
void* DSNewPtr(uint32_t size);
void* DSNewPClr(uint32_t size);

// Returns kArgErr for null. Every other pointer is freed unchecked.
MgErr DSDisposePtr(void* pointer);
// Does nothing for null. Returns kHandleErr if the argument isn't a handle.
MgErr DSDisposeHandle(OrNull<void*> handle);
MgErr DSDisposeHandleAndClear(void* handleVariable);  // takes the address of a handle variable, which may hold null

// Returns 0 and reports the error if the argument isn't a handle.
uint32_t DSGetHandleSize(const void* handle);
// Return kMemErr if memory is exhausted: the handle then keeps its old data and size. Return kHandleErr if the
// argument isn't a handle.
[[nodiscard]] MgErr DSSetHandleSize(void* handle, uint32_t size);
[[nodiscard]] MgErr DSSetHSzClr(void* handle, uint32_t size);

// These functions take the address of a handle variable of any type. The variable may hold null.
[[nodiscard]] MgErr DSSetHandleSizeOrNewHandle(void* handleVariable, uint32_t size);
[[nodiscard]] MgErr DSResizeHandleClr(void* handleVariable, uint32_t size);
[[nodiscard]] MgErr DSSetHandleSizeOrDispose(void* handleVariable, uint32_t size);  // size 0 disposes
// Source may be null only if size is 0.
[[nodiscard]] MgErr DSCopyBlockToHandle(void* handleVariable, OrNull<const void*> source, uint32_t size);
// A null source disposes of the old handle.
[[nodiscard]] MgErr DSCopyHandle(void* destinationVariable, OrNull<const void*> sourceHandle);
// Replaces the handle by a copy, or by null on failure. The original handle isn't disposed of.
[[nodiscard]] MgErr DSHandToHand(void* handleVariable);
MgErr DSSwapHandles(void* handleA, void* handleB);  // exchanges the data of the handles

// Searches all handles for the one with this data. Returns null and reports the error if there is none.
UHandle DSRecoverHandle(const void* dataOfHandle);
MgErr DSCheckHandle(const void* handle);  // returns 0 or kHandleErr, and reports nothing
int32_t DSIsValidHandle(OrNull<const void*> handle);
MgErr DSCheckPtr(const void* pointer);  // returns an error only for null
uint32_t DSMaxMem();
// Returns 0 or kCorruptErr. With null it only checks the zone.
MgErr DSMemStats(OrNull<MemStatsRec*> stats);
// Writes the fields of MemStatsRec to separate variables; each pointer may be null.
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
OUTSIDE_API [[nodiscard]] MgErr AZHandToHand(void* handleVariable);
OUTSIDE_API UHandle AZRecoverHandle(const void* dataOfHandle);
OUTSIDE_API MgErr AZCheckHandle(const void* handle);
OUTSIDE_API MgErr AZCheckPtr(const void* pointer);
OUTSIDE_API uint32_t AZMaxMem();
OUTSIDE_API MgErr AZMemStats(OrNull<MemStatsRec*> stats);
OUTSIDE_API MgErr AZHeapCheck(Bool32 verbose);

// Handles are never locked or purged in this engine: these functions only check the handle.
OUTSIDE_API MgErr AZHLock(void* handle);
OUTSIDE_API MgErr AZHUnlock(void* handle);
OUTSIDE_API void AZHPurge(void* handle);
OUTSIDE_API void AZHNoPurge(void* handle);

void ClearMem(void* data, uint32_t size);
// The ranges may overlap. source may be null only if size is 0.
void MoveBlock(OrNull<const void*> source, void* destination, uint32_t size);
void SwapBlock(void* a, void* b, uint32_t size);
int32_t BlockCmp(const void* a, const void* b, uint32_t size);         // difference of the first bytes that differ

}  // extern "C"

// Settings. They may be changed at any time.
void MemSetMemoryChecking(bool on);           // checks the zone's own lists at every allocation
void MemSetCheckHighWaterMarks(bool on);      // while this is on, handles never shrink
void ToggleMemoryChecking();
void DoHeapCheck();                           // a verbose check, during which memory checking is toggled
CPP_API int32_t MemIsInited();
// Call when a service ends. Returns true while threads of outside libraries run: these may use the service's data at
// any moment, so the service must not free it. Once true, the result remains true until the memory manager is started
// again, so services that end later free nothing either.
bool MustLeaveAllToOthers();
void MemSetCounters(OrNull<const MemCounters*> counters);  // does nothing for null, like MemGetCounters
void MemGetCounters(OrNull<MemCounters*> counters);

// Called with the size that couldn't be allocated, while no lock is held. Null restores the default, which does
// nothing.
using MemFullProc = void (*)(uint32_t size);
void MemSetFullProc(OrNull<MemFullProc> proc);
// Called with 0 before the zone's lock is requested, and with 1 once it is held. Not called when the lock is
// released.
using MemMutexAccessProc = void (*)(int32_t held);
void MemSetMutexAccessProc(OrNull<MemMutexAccessProc> proc);

IServiceObject* MemoryManagerService();

// Returns a new typed handle: NewHandleOf<Rec>(n) has room for n records, filled with zero.
template <class T> T** NewHandleOf(uint32_t count = 1)
{
    return count > UINT32_MAX / sizeof(T) ? nullptr : reinterpret_cast<T**>(DSNewHClr(count * sizeof(T)));
}
