// Master pointers: the words that handles point to. Only the memory manager uses this.
//
// A master in use holds the address of its data, which is even. A free master holds the address of the next free one
// plus 1. Masters lie in blocks that each begin a page of 64 KB and are freed only with the zone. So the table of
// these pages tells at once whether an address can be a handle.
#pragma once
#include "core/Types.h"
#include <algorithm>
#include <bit>

constexpr uint32_t kMasterPageSize = 0x10000;
constexpr uint32_t kMastersPerBlock = 10'000;

struct MasterBlock {
    MasterBlock* next;
    UPtr masters[kMastersPerBlock];
};
static_assert(sizeof(MasterBlock) == 40'004 && sizeof(MasterBlock) <= kMasterPageSize);

extern bool gIsMasterPage[0x10000];

inline bool IsHandle(OrNull<const void*> handle)
{
    auto address = reinterpret_cast<uintptr_t>(handle);
    if (!__atomic_load_n(&gIsMasterPage[address / kMasterPageSize], __ATOMIC_RELAXED))
        return false;
    // An address that isn't a multiple of 4 gives an index beyond the valid ones.
    uint32_t index = std::rotr(uint32_t(address % kMasterPageSize - offsetof(MasterBlock, masters)), 2);
    if (index >= kMastersPerBlock)
        return false;
    auto data = reinterpret_cast<uintptr_t>(*static_cast<const UPtr*>(handle));
    return data && data % 2 == 0;
}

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
    void TakeFrom(FreeMasters& other, int32_t most)
    {
        for (most = std::min(most, other.m_count); most > 0; most--)
            Put(other.Take());
    }
    int32_t Count() const { return m_count; }
    bool EndsWhereItShould() const;

private:
    static UHandle Next(UHandle master) { return reinterpret_cast<UHandle>(reinterpret_cast<uintptr_t>(*master) - 1); }

    UHandle m_head = nullptr;
    int32_t m_count = 0;
};

// Each thread keeps some free masters for itself, so that most handles are made and disposed of without the zone's
// lock.
struct OwnMasters {
    uint32_t zoneAge = 0;  // masters of an earlier zone are no longer valid
    FreeMasters free;
};
extern constinit thread_local OwnMasters gOwnMasters;
constexpr int32_t kMostOwnMasters = 128;
extern uint32_t gMasterZoneAge;  // odd while the zone is open
bool FetchOwnMasters();          // returns false if there is no memory for another block, or the zone is closed
void MakeRoomForOwnMaster();

// Returns null if memory is exhausted or the zone is closed. The caller must store the address of the data in the
// master.
inline UHandle NewMaster()
{
    OwnMasters& own = gOwnMasters;
    return (own.zoneAge == gMasterZoneAge && own.free.Count()) || FetchOwnMasters() ? own.free.Take() : nullptr;
}

inline void DisposeMaster(UHandle master)
{
    OwnMasters& own = gOwnMasters;
    if (own.zoneAge != gMasterZoneAge || own.free.Count() == kMostOwnMasters)
        MakeRoomForOwnMaster();
    own.free.Put(master);
}

// The zone that holds all blocks. Only the start-up thread opens and closes it, while no other thread uses handles.
[[nodiscard]] MgErr OpenMasterZone();  // returns kMemErr if memory is exhausted; the zone remains closed
void CloseMasterZone();                // dispose of every handle first
bool MasterZoneIsOpen();
MasterBlock* MasterBlocks();           // the newest block first
MgErr CheckMasterZone();               // reports a damaged chain of blocks and returns kCorruptErr
void CheckFreeMasters();               // reports a damaged chain of free masters
extern int32_t gMemoryDebugger;        // not 0: check the chain of free masters each time it is used

// Returns the first handle for which testHandle returns true, searching the newest block first. Returns null if there
// is none.
template <class Test> UHandle FindHandle(Test testHandle)
{
    for (MasterBlock* block = MasterBlocks(); block; block = block->next)
        for (UPtr& master : block->masters)
            if (IsHandle(&master) && testHandle(&master))
                return &master;
    return nullptr;
}
