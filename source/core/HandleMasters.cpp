#include "core/HandleMasters.h"
#include "core/AllocTracker.h"
#include "core/DebugStream.h"
#include "core/MemoryManager.h"
#include "core/ThMutex.h"
#include <algorithm>
#include <malloc.h>
#include <utility>

constinit uint32_t gMasterPages[0x10000 / 32] = {};

namespace {

class FreeMasters {
public:
    UHandle Take()
    {
        UHandle master = m_head;
        m_head = Next(master);
        m_count--;
        return master;
    }
    void Put(UHandle master)
    {
        *master = reinterpret_cast<UPtr>(reinterpret_cast<uintptr_t>(m_head) + 1);
        m_head = master;
        m_count++;
    }
    void TakeFrom(FreeMasters& other, int32_t count)
    {
        for (count = std::min(count, other.m_count); count > 0; count--)
            Put(other.Take());
    }
    int32_t Count() const { return m_count; }
    bool EndsWhereItShould() const;

private:
    static UHandle Next(UHandle master) { return reinterpret_cast<UHandle>(reinterpret_cast<uintptr_t>(*master) - 1); }

    UHandle m_head = nullptr;
    int32_t m_count = 0;
};

bool FreeMasters::EndsWhereItShould() const
{
    UHandle master = m_head;
    int32_t steps = 0;
    for (; steps < m_count && master; steps++)
        master = Next(master);
    return !master && steps == m_count;
}

struct MemZoneRec {
    uint32_t age = 0;  // odd while the zone is open
    MasterBlock* blocks = nullptr;
    int32_t blockCount = 0;
    FreeMasters free;
};
constinit MemZoneRec gMemZone;
constinit ThMutex gMemoryRights = nullptr;  // guards the zone
constinit MemMutexAccessProc gMemMutexAccessProc = nullptr;

class ZoneLock {
public:
    ZoneLock()
    {
        Tell(0);
        ThMutexAcquire(gMemoryRights);
        Tell(1);
    }
    ~ZoneLock() { ThMutexRelease(gMemoryRights); }
    ZoneLock(const ZoneLock&) = delete;
    ZoneLock& operator=(const ZoneLock&) = delete;

private:
    static void Tell(int32_t held)
    {
        if (gMemMutexAccessProc)
            gMemMutexAccessProc(held);
    }
};

void MarkPage(MasterBlock* block, bool isBlock)
{
    uint32_t page = reinterpret_cast<uintptr_t>(block) / kMasterPageSize;
    uint32_t bit = 1u << page % 32;
    uint32_t bits = gMasterPages[page / 32];
    __atomic_store_n(&gMasterPages[page / 32], isBlock ? bits | bit : bits & ~bit, __ATOMIC_RELAXED);
}

bool AddMasterBlock()
{
    void* memory = AllocIsRefused(sizeof(MasterBlock)) ? nullptr : memalign(kMasterPageSize, sizeof(MasterBlock));
    if (!memory)
        return false;
    auto block = static_cast<MasterBlock*>(memory);
    for (UHandle master = std::end(block->masters); master != block->masters;)
        gMemZone.free.Put(--master);
    block->next = gMemZone.blocks;
    gMemZone.blocks = block;
    gMemZone.blockCount++;
    MarkPage(block, true);
    return true;
}

// Each thread keeps some free masters to itself, so that most handles come and go without the zone's lock.
constexpr int32_t kBatch = 64;

struct OwnMasters {
    uint32_t zoneAge = 0;  // those of an earlier zone are gone
    FreeMasters free;
};
constinit thread_local OwnMasters gOwnMasters;

// What a thread leaves behind when it ends goes to the others.
struct OwnMastersReturner {
    bool armed = false;
    ~OwnMastersReturner()
    {
        ZoneLock lock;
        if (gOwnMasters.zoneAge == gMemZone.age)
            gMemZone.free.TakeFrom(gOwnMasters.free, gOwnMasters.free.Count());
    }
};
thread_local OwnMastersReturner gOwnMastersReturner;

FreeMasters& GetOwnMasters()
{
    if (gOwnMasters.zoneAge != gMemZone.age) {
        gOwnMasters = {gMemZone.age, {}};
        gOwnMastersReturner.armed = true;
    }
    return gOwnMasters.free;
}

bool FetchMasters(FreeMasters& own)
{
    ZoneLock lock;
    if (!MasterZoneIsOpen() || (!gMemZone.free.Count() && !AddMasterBlock()))
        return false;
    own.TakeFrom(gMemZone.free, kBatch);
    return true;
}

}  // namespace

void MemSetMutexAccessProc(MemMutexAccessProc proc) { gMemMutexAccessProc = proc; }

bool MasterZoneIsOpen() { return gMemZone.age % 2; }
MasterBlock* MasterBlocks() { return gMemZone.blocks; }

MgErr OpenMasterZone()
{
    MgErr err = ThMutexCreate(&gMemoryRights, "gMemoryRights");
    // So many that small programs never need another block.
    for (int i = 0; i < 5 && !err; i++)
        err = AddMasterBlock() ? kNoErr : kMemErr;
    gMemZone.age++;
    if (err)
        CloseMasterZone();
    return err;
}

void CloseMasterZone()
{
    uint32_t age = gMemZone.age + 1;
    for (MasterBlock* block = gMemZone.blocks; block;) {
        MarkPage(block, false);
        free(std::exchange(block, block->next));
    }
    gMemZone = {};
    gMemZone.age = age;
    ThMutexDestroy(std::exchange(gMemoryRights, nullptr));
}

UHandle NewMaster()
{
    FreeMasters& own = GetOwnMasters();
    return own.Count() || FetchMasters(own) ? own.Take() : nullptr;
}

void DisposeMaster(UHandle master)
{
    FreeMasters& own = GetOwnMasters();
    own.Put(master);
    if (own.Count() < 2 * kBatch)
        return;
    ZoneLock lock;
    gMemZone.free.TakeFrom(own, kBatch);
}

// Both report without the lock: whoever writes the report uses handles, perhaps while he holds another lock.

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
        extraBlocks = -gMemZone.blockCount;
        for (MasterBlock* block = gMemZone.blocks; block && extraBlocks <= 0; block = block->next)
            extraBlocks++;
    }
    if (!extraBlocks)
        return kNoErr;
    DBG_REPORT(kDAbort, "MemCheck error, m.p. block chain error " << (extraBlocks > 0 ? 1 : 2));
    return kCorruptErr;
}
