/*
 * Implements handles and plain pointers. A handle is the address of a master, which holds the
 * address of the data, so data can move while the handle stays the same. New handles combine a
 * master from HandleMasters with data from HandleData, and size changes go through Resize. When
 * memory runs out, gMemFullProc is called and the caller gets null or an error code. The AZ
 * functions forward to the DS functions or merely check the handle. The service at the end opens
 * the master zone before use, and on shutdown frees the handles that are left.
 */
#include "core/memory/MemoryManager.h"
#include "core/memory/AllocTracker.h"
#include "core/threads/Atomic.h"
#include "core/DebugStream.h"
#include "core/memory/HandleData.h"
#include "core/memory/HandleMasters.h"
#include "core/memory/MemoryWatch.h"
#include "core/memory/StrayHandles.h"
#include "core/threads/ThMutex.h"
#include "platform/Host.h"
#include "platform/Tasks.h"
#include <algorithm>
#include <cstring>
#include <utility>

// Stands in when no proc is set, so that gMemFullProc can be called without a test for null.
static void DefaultMemFullProc(uint32_t) {}

static constinit int32_t gCheckHighWaterMarks = 0;
static constinit MemFullProc gMemFullProc = DefaultMemFullProc;
static constinit MemCounters gMemCounters = {};
constinit thread_local MemCounters gOwnCounters = {};

static void AddOwn(uint32_t MemCounters::* counter)
{
    // The exchange sets the thread's own counter to 0, so that nothing is added to the totals
    // twice.
    AtomicFetchAdd(&(gMemCounters.*counter), std::exchange(gOwnCounters.*counter, 0));
}

static void Count(uint32_t MemCounters::* counter)
{
    // Tests for 64 or more, not for exactly 64, because GrowHandleInPlace raises the thread's
    // count of resizes without coming here.
    if (++(gOwnCounters.*counter) >= 64)
        AddOwn(counter);
}

static MgErr ReportError(MgErr err, const char* operation)
{
    DBG_REPORT(kDWarnInternal, "Memory error " << err << " in " << operation);
    return err;
}

// Returns kHandleErr for an invalid handle. The report stops the engine, because the callers would go on to use the handle's data.
static MgErr CheckOrAbort(const void* handle)
{
    if (IsHandle(handle))
        return kNoErr;
    // If MeetOne returns true, there is no report and the caller only gets the error code.
    if (!StrayHandles::MeetOne())
        DBG_REPORT(kDAbort, "");
    return kHandleErr;
}

// Ends a failed NewHandle. If there is a master, only the data were missing, and the master goes
// back to the free ones. If there is none, the proc is first told the size of a block of masters,
// 40,004 bytes. In both cases it is then told the size of the data.
static UHandle GiveUpHandle(OrNull<UHandle> handle, uint32_t size)
{
    if (handle)
        DisposeMaster(handle);
    else
        gMemFullProc(sizeof(MasterBlock));
    gMemFullProc(size);
    return nullptr;
}

// Shrinks data. They remain where they are if there is no memory for a smaller block, so this never fails.
static UPtr Shrink(UPtr data, uint32_t size)
{
    // Resets the thread's number of refused allocations at the end of the scope, so a MemoryWatch
    // doesn't take a failed attempt to shrink for a shortage.
    const DispensableMemory smallerPlace;
    if (const UPtr moved = ResizeData(data, size))
        return moved;
    // The failed resize has changed nothing, so it is enough to lower the size in the header and
    // to put the 0 behind the new end.
    HeaderOf(data)->size = size;
    return MarkEnd(data);
}

// Changes the size of the data behind a valid handle. If memory is exhausted, the handle keeps its
// old data and size. After success the data may lie elsewhere, so addresses into them that were
// taken before are no longer valid.
static MgErr Resize(UHandle handle, uint32_t size, bool clear, const char* operation)
{
    if (MgErr err = CheckOrAbort(handle))
        return err;
    uint32_t oldSize = HeaderOf(*handle)->size;
    // While gCheckHighWaterMarks is set, a request to shrink succeeds without effect, and
    // DSGetHandleSize still returns the larger size.
    if (size == oldSize || (size < oldSize && gCheckHighWaterMarks))
        return kNoErr;
    // Counted before the attempt, so resizes that fail are included.
    Count(&MemCounters::resizes);
    UPtr data = size < oldSize ? Shrink(*handle, size) : ResizeData(*handle, size);
    if (!data) {
        gMemFullProc(size);
        return ReportError(kMemErr, operation);
    }
    // Data that grew in place keep their address. Only a new address is stored in the master and
    // counted as a move.
    if (data != *handle) {
        *handle = data;
        Count(&MemCounters::moves);
    }
    // Clears only what was added: growing from 10 to 16 bytes clears the bytes at offsets 10 to
    // 15.
    if (clear && size > oldSize)
        ClearMem(data + oldSize, size - oldSize);
    return kNoErr;
}

// Allocates cleared memory by calloc(), which doesn't touch fresh memory because it is zero already.
static void* NewClearBlock(size_t size)
{
    return AllocateOrUseReserve(size, [=] { return calloc(1, size); });
}

static void* NewPointer(uint32_t size, bool clear)
{
    // Asks for at least 1 byte, because malloc(0) may return null, which would look like exhausted
    // memory.
    void* pointer = (clear ? NewClearBlock : TrackedMalloc)(std::max<uint32_t>(size, 1));
    Count(&MemCounters::newPointers);
    if (!pointer)
        gMemFullProc(size);
    if (gMemoryDebugger) {
        if (reinterpret_cast<uintptr_t>(pointer) % 4)
            DBG_REPORT(kDAbort, "Ptr block not ptr-aligned");
        // The check allocates a pointer itself and so comes back here. The flag in DSHeapCheck
        // ends this recursion.
        DSHeapCheck(0);
    }
    return pointer;
}

// Callers pass the address of their handle variable as void*, so that it can be a handle to any
// type.
static UHandle& Variable(void* handleVariable) { return *static_cast<UHandle*>(handleVariable); }

// Stores the handle even if it is null, so after a failure the variable is null.
static MgErr StoreNew(UHandle& variable, UHandle handle)
{
    variable = handle;
    return handle ? kNoErr : kMemErr;
}

// The parameter selects plain or cleared data. Both variants share the order of steps and the
// handling of failures.
template <UPtr (*newData)(uint32_t size)> static UHandle NewHandle(uint32_t size)
{
    // Until the address of the data is stored, the master still holds the odd link of a free
    // master, so IsHandle returns false for it.
    UHandle handle = NewMaster();
    UPtr data = handle ? newData(size) : nullptr;
    if (!data)
        return GiveUpHandle(handle, size);
    *handle = data;
    Count(&MemCounters::newHandles);
    return handle;
}

UHandle DSNewHandle(uint32_t size) { return NewHandle<NewData>(size); }
UHandle DSNewHClr(uint32_t size) { return NewHandle<NewClearData>(size); }

void* DSNewPtr(uint32_t size) { return NewPointer(size, false); }
void* DSNewPClr(uint32_t size) { return NewPointer(size, true); }

MgErr DSDisposePtr(void* pointer)
{
    // A null pointer is an error here, whereas DSDisposeHandle accepts a null handle.
    if (!pointer)
        return kArgErr;
    TrackedFree(pointer);
    return kNoErr;
}

MgErr DSDisposeHandle(OrNull<void*> handle)
{
    if (!handle)
        return kNoErr;
    // This also catches a handle that was disposed of already, as long as its master is free: the
    // master then holds an odd value.
    if (!IsHandle(handle))
        return StrayHandles::MeetOne() ? kHandleErr : ReportError(kHandleErr, "DSDisposeHandle");
    // The address must be read first, because DisposeMaster overwrites the master with a link to
    // the next free one.
    UPtr data = *static_cast<UHandle>(handle);
    DisposeMaster(static_cast<UHandle>(handle));
    DisposeData(data);
    return kNoErr;
}

MgErr DSDisposeHandleAndClear(void* handleVariable)
{
    // The variable becomes null before the disposal, and stays null even if the handle turns out
    // to be invalid.
    return DSDisposeHandle(std::exchange(Variable(handleVariable), nullptr));
}

uint32_t DSGetHandleSize(const void* handle)
{
    // An invalid handle gives 0, the same result as a handle with empty data.
    return CheckOrAbort(handle) ? 0 : HeaderOf(*static_cast<const UPtr*>(handle))->size;
}

MgErr DSSetHandleSize(void* handle, uint32_t size) { return Resize(static_cast<UHandle>(handle), size, false, "DSSetHandleSize"); }
MgErr DSSetHSzClr(void* handle, uint32_t size) { return Resize(static_cast<UHandle>(handle), size, true, "DSSetHSzClr"); }

MgErr DSSetHandleSizeOrNewHandle(void* handleVariable, uint32_t size)
{
    // A reference, so that a new handle goes directly into the caller's variable.
    UHandle& handle = Variable(handleVariable);
    return handle ? DSSetHandleSize(handle, size) : StoreNew(handle, DSNewHandle(size));
}

MgErr DSResizeHandleClr(void* handleVariable, uint32_t size)
{
    UHandle& handle = Variable(handleVariable);
    return handle ? DSSetHSzClr(handle, size) : StoreNew(handle, DSNewHClr(size));
}

MgErr DSSetHandleSizeOrDispose(void* handleVariable, uint32_t size)
{
    // Size 0 disposes of the handle and leaves null in the variable. DSSetHandleSizeOrNewHandle
    // would leave a handle with empty data instead.
    return size ? DSSetHandleSizeOrNewHandle(handleVariable, size) : DSDisposeHandleAndClear(handleVariable);
}

// The source must not lie in the data of the destination handle, because the resize may move or
// shorten these before the bytes are copied. The source may be null if the size is 0, as MoveBlock
// then reads nothing.
MgErr DSCopyBlockToHandle(void* handleVariable, OrNull<const void*> source, uint32_t size)
{
    if (MgErr err = DSSetHandleSizeOrNewHandle(handleVariable, size))
        return err;
    MoveBlock(source, *Variable(handleVariable), size);
    return kNoErr;
}

// Copies the data into the destination's handle, which is resized, or into a new one if the
// variable is null. A null source disposes of the destination's handle, so that both are null
// afterwards.
MgErr DSCopyHandle(void* destinationVariable, OrNull<const void*> sourceHandle)
{
    if (!sourceHandle)
        return DSDisposeHandleAndClear(destinationVariable);
    if (sourceHandle == Variable(destinationVariable)) {
        DBG_REPORT(kDWarnInternal, "Should call DSHandToHand. This is a no-op");
        return kNoErr;
    }
    if (MgErr err = CheckOrAbort(sourceHandle))
        return err;
    auto source = static_cast<const UPtr*>(sourceHandle);
    return DSCopyBlockToHandle(destinationVariable, *source, HeaderOf(*source)->size);
}

MgErr DSHandToHand(void* handleVariable)
{
    // Puts a copy in place of the handle. The variable is emptied first, so DSCopyHandle makes a
    // new handle and neither resizes the original nor takes both for the same. The original isn't
    // disposed of: it must still be known elsewhere. If the copy fails, the variable remains null.
    return DSCopyHandle(handleVariable, std::exchange(Variable(handleVariable), nullptr));
}

MgErr DSSwapHandles(void* handleA, void* handleB)
{
    if (handleA == handleB) {
        DBG_REPORT(kDAbort, "");
        return kNoErr;
    }
    if (CheckOrAbort(handleA) || CheckOrAbort(handleB))
        return kHandleErr;
    // Swaps the addresses in the masters, not the handles. So everyone who holds handleA sees the
    // former data of handleB from now on, and no bytes are copied.
    std::swap(*static_cast<UHandle>(handleA), *static_cast<UHandle>(handleB));
    return kNoErr;
}

UHandle DSRecoverHandle(const void* dataOfHandle)
{
    if (!dataOfHandle) {
        DBG_REPORT(kDAbort, "");
        return nullptr;
    }
    // Looks through the masters of all blocks until one fits, so this is slow. It finds only the
    // address where data begin, not one inside them.
    UHandle found = FindHandle([dataOfHandle](UHandle handle) { return *handle == dataOfHandle; });
    if (!found)
        DBG_REPORT(kDAbort, "Pointer passed to BRecoverHandle not linked to master pointer!");
    return found;
}

MgErr DSCheckHandle(const void* handle) { return IsHandle(handle) ? kNoErr : kHandleErr; }
int32_t DSIsValidHandle(OrNull<const void*> handle) { return IsHandle(handle); }
// Can only tell null from other addresses, because there is no table of pointers like the one for
// master pages.
MgErr DSCheckPtr(const void* pointer) { return pointer ? kNoErr : kHandleErr; }
uint32_t DSMaxMem() { return 0; }

MgErr DSMemStats(OrNull<MemStatsRec*> stats)
{
    if (gMemoryDebugger)
        CheckFreeMasters();
    // The returned error comes from this check alone. If the system can't give its numbers, the
    // statistics stay 0 and the result is the same.
    MgErr err = CheckMasterZone();
    if (!stats)
        return err;
    *stats = {};
    RTMemStats system{};
    if (GetRTMemStats(&system) == 0) {
        stats->freeTotal = system.free;
        stats->freeLargest = system.largestFree;
        stats->allocTotal = system.allocated;
    }
    return err;
}

MgErr DSMemStats2(OrNull<uint32_t*> freeTotal, OrNull<uint32_t*> freeLargest, OrNull<uint32_t*> freeCount, OrNull<uint32_t*> allocTotal,
                  OrNull<uint32_t*> allocLargest, OrNull<uint32_t*> pointerCount, OrNull<uint32_t*> unlockedHandles, OrNull<uint32_t*> lockedHandles,
                  OrNull<uint32_t*> reserved0, OrNull<uint32_t*> reserved1, OrNull<uint32_t*> reserved2, OrNull<uint32_t*> reserved3)
{
    // The order must be that of the fields in MemStatsRec, because the record is copied as plain
    // words and output i gets word i. The assertion below checks only the total size, 12 words,
    // and wouldn't notice two fields that changed places.
    uint32_t* outputs[] = {freeTotal, freeLargest, freeCount, allocTotal, allocLargest, pointerCount,
                           unlockedHandles, lockedHandles, reserved0, reserved1, reserved2, reserved3};
    MemStatsRec stats;
    MgErr err = DSMemStats(&stats);
    uint32_t words[std::size(outputs)];
    static_assert(sizeof words == sizeof stats);
    memcpy(words, &stats, sizeof words);
    for (size_t i = 0; i < std::size(outputs); i++)
        if (outputs[i])
            *outputs[i] = words[i];
    return err;
}

static void ReportStats()
{
    MemStatsRec stats;
    (void)DSMemStats(&stats);  // can't fail: the caller has just checked the zone
    DBG_REPORT(kDPrintf, "Free: totSize " << int32_t(stats.freeTotal) << ", maxSize " << int32_t(stats.freeLargest)
                                          << ", nBlocks " << int32_t(stats.freeCount));
    DBG_REPORT(kDPrintf, "Allocated: totSize " << stats.allocTotal << ", maxSize " << stats.allocLargest);
    DBG_REPORT(kDPrintf, "    nPointers " << int32_t(stats.pointerCount) << ", nUnlockedHdls "
                                          << int32_t(stats.unlockedHandles) << ", nLockedHdls " << int32_t(stats.lockedHandles));
}

MgErr DSHeapCheck(Bool32 verbose)
{
    static constinit int32_t running = 0;  // prevents recursion, because the check itself allocates memory
    // The flag is shared by all threads, so a check that begins while another one runs returns
    // kNoErr without having looked at anything.
    if (AtomicExchangeSet(&running))
        return kNoErr;
    MgErr err = DSMemStats(nullptr);
    if (verbose)
        ReportStats();
    // Sends a small block through the allocator and back. Its result isn't used: if the allocation
    // fails, DSDisposePtr merely returns kArgErr.
    DSDisposePtr(DSNewPtr(2));
    AtomicExchangeClear(&running);
    return err;
}

UHandle AZNewHandle(uint32_t size) { return DSNewHandle(size); }
UHandle AZNewHClr(uint32_t size) { return DSNewHClr(size); }
void* AZNewPtr(uint32_t size) { return DSNewPtr(size); }
void* AZNewPClr(uint32_t size) { return DSNewPClr(size); }
MgErr AZDisposePtr(void* pointer) { return DSDisposePtr(pointer); }
MgErr AZDisposeHandle(OrNull<void*> handle) { return DSDisposeHandle(handle); }
uint32_t AZGetHandleSize(const void* handle) { return DSGetHandleSize(handle); }
MgErr AZSetHandleSize(void* handle, uint32_t size) { return DSSetHandleSize(handle, size); }
MgErr AZSetHSzClr(void* handle, uint32_t size) { return DSSetHSzClr(handle, size); }
MgErr AZHandToHand(void* handleVariable) { return DSHandToHand(handleVariable); }
UHandle AZRecoverHandle(const void* dataOfHandle) { return DSRecoverHandle(dataOfHandle); }
MgErr AZCheckHandle(const void* handle) { return DSCheckHandle(handle); }
MgErr AZCheckPtr(const void* pointer) { return DSCheckPtr(pointer); }
uint32_t AZMaxMem() { return DSMaxMem(); }
MgErr AZMemStats(OrNull<MemStatsRec*> stats) { return DSMemStats(stats); }
MgErr AZHeapCheck(Bool32 verbose) { return DSHeapCheck(verbose); }

static MgErr CheckAndReport(const void* handle, const char* operation)
{
    return IsHandle(handle) ? kNoErr : ReportError(kHandleErr, operation);
}

// These four functions change nothing in the handle or its data. They check the handle and report
// an invalid one as a warning, without stopping the engine as CheckOrAbort does.
MgErr AZHLock(void* handle) { return CheckAndReport(handle, "AZHLock"); }
MgErr AZHUnlock(void* handle) { return CheckAndReport(handle, "AZHUnlock"); }
void AZHPurge(void* handle) { CheckAndReport(handle, "AZHPurge"); }
void AZHNoPurge(void* handle) { CheckAndReport(handle, "AZHNoPurge"); }

void MemSetMemoryChecking(bool on) { gMemoryDebugger = on; }
void MemSetCheckHighWaterMarks(bool on) { gCheckHighWaterMarks = on; }
void MemSetFullProc(OrNull<MemFullProc> proc) { gMemFullProc = proc ? proc : DefaultMemFullProc; }
int32_t MemIsInited() { return MasterZoneIsOpen(); }

void ToggleMemoryChecking()
{
    DBG_REPORT(kDPrintf, "turning memory checking " << (gMemoryDebugger ? "off" : "on"));
    gMemoryDebugger = !gMemoryDebugger;
}

void DoHeapCheck()
{
    ToggleMemoryChecking();
    DSHeapCheck(1);
    ToggleMemoryChecking();
}

void MemSetCounters(OrNull<const MemCounters*> counters)
{
    if (!counters)
        return;
    // Drops only what this thread has counted. Other threads still add their pending counts to the
    // new totals later.
    gOwnCounters = {};
    gMemCounters = *counters;
}

void MemGetCounters(OrNull<MemCounters*> counters)
{
    if (!counters)
        return;
    // Adds this thread's pending counts first, so that a caller finds all its own operations in
    // the totals.
    for (auto counter : {&MemCounters::newHandles, &MemCounters::newPointers, &MemCounters::resizes, &MemCounters::moves})
        AddOwn(counter);
    *counters = gMemCounters;
}

namespace {

class MemoryManager_Service : public BasicService {
public:
    MemoryManager_Service() : BasicService("MemoryManager", {ThMutexService(), ProtectedAtomicOperationsService()}) {}
    MgErr Init() override;
    MgErr Uninit() override;
};

bool gOthersHaveAll = false;

MgErr MemoryManager_Service::Init()
{
    gMemoryDebugger = 0;
    gOthersHaveAll = false;
    // If the last Uninit left the zone open for outside threads, this succeeds at once and their
    // handles remain valid.
    return OpenMasterZone();
}

MgErr MemoryManager_Service::Uninit()
{
    if (MustLeaveAllToOthers()) {  // the memory is only released with the process
        DBG_REPORT(kDPrintf, "Threads of outside libraries still run, so their handles aren't freed.");
        MemSetFullProc(nullptr);
        return kNoErr;
    }
    int32_t count = 0;
    uint32_t bytes = 0;
    // Serves as a loop over all handles in use: the function returns false each time, so the
    // search goes on to the end. Disposing of handles meanwhile doesn't disturb it, because the
    // blocks stay allocated and it goes through them by address, not by the links of free masters.
    FindHandle([&](UHandle handle) {
        // Must be read before the handle is disposed of, for the report and the sum.
        uint32_t size = DSGetHandleSize(handle);
        DBG_REPORT(kDPrintf, "handle " << DbgFmtPtr(handle) << ", size " << size << " still allocated.");
        DSDisposeHandle(handle);
        count++;
        bytes += size;
        return false;
    });
    DBG_REPORT(kDPrintf, "Recovered " << count << " Handles for " << bytes << " bytes.");
    // Comes after the loop, because this frees the blocks with the masters, and without these the
    // data could no longer be found.
    CloseMasterZone();
    MemSetFullProc(nullptr);
    return kNoErr;
}

}  // namespace

// Once the answer is true, it stays true until the next Init, even if the outside threads end in
// the meantime. So callers at different moments of the shutdown can't first leave things to those
// threads and then free them after all.
bool MustLeaveAllToOthers() { return gOthersHaveAll = gOthersHaveAll || OutsideThreadsRun(); }

IServiceObject* MemoryManagerService()
{
    // Created at the first call. Later calls return the same object.
    static MemoryManager_Service service;
    return &service;
}
