// Master pointers: what handles point to. Only the memory manager uses this.
//
// One in use holds the address of its data, which is even; a free one holds the address of the next free one
// plus 1. They lie in blocks that each begin a page of 64 KB and are never given back while the zone exists:
// one look at the table of such pages tells whether an address can be a handle.
#pragma once
#include "core/Types.h"

constexpr uint32_t kMasterPageSize = 0x10000;

struct MasterBlock {
    MasterBlock* next;
    UPtr masters[10'000];
};
static_assert(sizeof(MasterBlock) == 40'004 && sizeof(MasterBlock) <= kMasterPageSize);

extern uint32_t gMasterPages[0x10000 / 32];  // a bit for each page

inline bool IsHandle(const void* handle)
{
    uint32_t page = reinterpret_cast<uintptr_t>(handle) / kMasterPageSize;
    uint32_t offset = reinterpret_cast<uintptr_t>(handle) % kMasterPageSize;
    if (!(__atomic_load_n(&gMasterPages[page / 32], __ATOMIC_RELAXED) >> page % 32 & 1))
        return false;
    if (offset < offsetof(MasterBlock, masters) || offset >= sizeof(MasterBlock) || offset % sizeof(UPtr))
        return false;
    auto data = reinterpret_cast<uintptr_t>(*static_cast<const UPtr*>(handle));
    return data && data % 2 == 0;
}

// The zone of all blocks. Only the start-up thread opens and closes it, while nobody else uses handles.
[[nodiscard]] MgErr OpenMasterZone();  // kMemErr: it stays closed
void CloseMasterZone();                // dispose of every handle first
bool MasterZoneIsOpen();

UHandle NewMaster();  // the caller stores the data's address; null: no memory for another block, or closed
void DisposeMaster(UHandle master);
MgErr CheckMasterZone();     // kCorruptErr, reported, when the chain of blocks is damaged
void CheckFreeMasters();     // reports a damaged chain of free ones
MasterBlock* MasterBlocks(); // the newest first

// The first handle, in the newest block first, for which test is true; null without one.
template <class Test> UHandle FindHandle(Test test)
{
    for (MasterBlock* block = MasterBlocks(); block; block = block->next)
        for (UPtr& master : block->masters)
            if (IsHandle(&master) && test(&master))
                return &master;
    return nullptr;
}
