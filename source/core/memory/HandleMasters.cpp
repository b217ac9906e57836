/*
 * Keeps the zone of master pointers that all threads share: the chain of blocks, the chain of free
 * masters and the table of master pages. Threads move free masters in batches between the zone and
 * their gOwnMasters, and only these moves take the lock. Opening and closing the zone each add 1
 * to gMasterZoneAge. A thread whose zoneAge differs from it drops its own chain, because those
 * masters lay in blocks that are freed by now.
 */
#include "core/memory/HandleMasters.h"
#include "core/memory/AllocTracker.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThMutex.h"
#include "platform/ThreadOwn.h"
#include <atomic>
#include <malloc.h>
#include <utility>

// One entry for each 64 KB of a 32-bit address space: address 0x12345678 belongs to entry 0x1234.
constinit bool gIsMasterPage[0x10000] = {};
constinit uint32_t gMasterZoneAge = 0;
constinit thread_local OwnMasters gOwnMasters;
constinit int32_t gMemoryDebugger = 0;

namespace {

struct MemZoneRec {
    MasterBlock* blocks = nullptr;
    int32_t blockCount = 0;
    FreeMasters free;
};
constinit MemZoneRec gMemZone;
constinit ThMutex gMemoryRights = nullptr;  // guards the zone; never destroyed, because ending threads still return their masters later
constinit std::atomic<MemMutexAccessProc> gMemMutexAccessProc = nullptr;

class ZoneLock {
public:
    ZoneLock()
    {
        // The proc hears false before the wait for the lock and true once the lock is held.
        // Nothing is told on release.
        Tell(false);
        ThMutexAcquire(gMemoryRights);
        Tell(true);
    }
    ~ZoneLock() { ThMutexRelease(gMemoryRights); }
    ZoneLock(const ZoneLock&) = delete;
    ZoneLock& operator=(const ZoneLock&) = delete;

private:
    static void Tell(bool held)
    {
        if (const MemMutexAccessProc proc = gMemMutexAccessProc.load(std::memory_order_relaxed))
            proc(held);
    }
};

void MarkPage(MasterBlock* block, bool isBlock)
{
    __atomic_store_n(&gIsMasterPage[reinterpret_cast<uintptr_t>(block) / kMasterPageSize], isBlock, __ATOMIC_RELAXED);
}

bool AddMasterBlock()
{
    void* memory = AllocateOrUseReserve(sizeof(MasterBlock), [] { return memalign(kMasterPageSize, sizeof(MasterBlock)); });
    if (!memory)
        return false;
    auto block = static_cast<MasterBlock*>(memory);
    // Goes backwards, so that the first master of the block ends up at the head of the chain.
    for (UHandle master = std::end(block->masters); master != block->masters;)
        gMemZone.free.Put(--master);
    // The link and the masters must be complete before the release store below, because a thread
    // that reads the new head follows them at once.
    block->next = gMemZone.blocks;
    __atomic_store_n(&gMemZone.blocks, block, __ATOMIC_RELEASE);  // other threads may be walking the chain
    gMemZone.blockCount++;
    MarkPage(block, true);
    return true;
}

// Returns the masters of an ending thread to the zone, for use by other threads.
void GiveBackOwnMasters()
{
    const ZoneLock lock;
    if (gOwnMasters.zoneAge == gMasterZoneAge)
        gMemZone.free.TakeFrom(gOwnMasters.free, gOwnMasters.free.Count());
    gOwnMasters = {};  // destructors that run later in this thread may still use handles
}
constinit thread_local ThreadEnd gGiveBack;

void ForgetMastersOfEarlierZones()
{
    if (gOwnMasters.zoneAge == gMasterZoneAge)
        return;
    gOwnMasters = {gMasterZoneAge, {}};
    if (!gGiveBack.proc)
        AtThreadEnd(&gGiveBack, GiveBackOwnMasters);
}

}  // namespace

bool FetchOwnMasters()
{
    if (gMemoryDebugger)
        CheckFreeMasters();
    // Must come before the transfer below, or valid masters would be chained to some in freed
    // blocks.
    ForgetMastersOfEarlierZones();
    ZoneLock lock;
    // The test for an open zone comes first, so that a closed zone never gets a block.
    if (!MasterZoneIsOpen() || (!gMemZone.free.Count() && !AddMasterBlock()))
        return false;
    // Takes 64 at most. That leaves room for 64 disposals before the thread reaches 128 and needs
    // the lock again.
    gOwnMasters.free.TakeFrom(gMemZone.free, kMostOwnMasters / 2);
    return true;
}

void MakeRoomForOwnMaster()
{
    ForgetMastersOfEarlierZones();
    ZoneLock lock;
    gMemZone.free.TakeFrom(gOwnMasters.free, gOwnMasters.free.Count() / 2);
}

// Takes at most m_count steps, so even a chain that runs in a circle ends the loop. A count of 3
// with a chain of 2 stops at step 2 and gives false.
bool FreeMasters::EndsWhereItShould() const
{
    UHandle master = m_head;
    int32_t steps = 0;
    for (; steps < m_count && master; steps++)
        master = Next(master);
    return !master && steps == m_count;
}

void MemSetMutexAccessProc(OrNull<MemMutexAccessProc> proc) { gMemMutexAccessProc = proc; }

bool MasterZoneIsOpen() { return gMasterZoneAge % 2; }
MasterBlock* MasterBlocks() { return __atomic_load_n(&gMemZone.blocks, __ATOMIC_ACQUIRE); }

MgErr OpenMasterZone()
{
    if (MasterZoneIsOpen())  // it was left open for threads that the engine doesn't own
        return kNoErr;
    MgErr err = gMemoryRights ? kNoErr : ThMutexCreate(&gMemoryRights, "gMemoryRights");
    // Enough blocks for small programs, which then never need another.
    for (int i = 0; i < 5 && !err; i++)
        err = AddMasterBlock() ? kNoErr : kMemErr;
    // Done after an error too, because CloseMasterZone adds another 1: a failed first opening goes
    // from 0 over 1 to 2, which is even and means closed.
    gMasterZoneAge++;
    if (err)
        CloseMasterZone();
    return err;
}

void CloseMasterZone()
{
    const ZoneLock lock;
    gMasterZoneAge++;
    for (MasterBlock* block = gMemZone.blocks; block;) {
        MarkPage(block, false);
        // Moves on to the next block before this one is freed, because the link lies in the freed
        // memory.
        free(std::exchange(block, block->next));
    }
    gMemZone = {};
}

// The following two functions report problems after releasing the lock: writing a report uses handles, and may take other locks.

void CheckFreeMasters()
{
    const char* problem = nullptr;
    {
        ZoneLock lock;
        if (gMemZone.free.Count() < 0)
            problem = "bad freemaster count";
        else if (!gMemZone.free.EndsWhereItShould())
            problem = "freemaster chain isn't NULL terminated!";
    }
    if (problem)
        DBG_REPORT(kDAbort, problem);
}

MgErr CheckMasterZone()
{
    int32_t extraBlocks;
    {
        ZoneLock lock;
        // Counts up from the negative number of blocks, so a sound chain ends at 0. With 5 blocks,
        // a chain of 4 ends at -1 and is reported as error 2. A longer or circular one stops at 1
        // and is reported as error 1.
        extraBlocks = -gMemZone.blockCount;
        for (MasterBlock* block = gMemZone.blocks; block && extraBlocks <= 0; block = block->next)
            extraBlocks++;
    }
    if (!extraBlocks)
        return kNoErr;
    DBG_REPORT(kDAbort, "MemCheck error, m.p. block chain error " << (extraBlocks > 0 ? 1 : 2));
    return kCorruptErr;
}
