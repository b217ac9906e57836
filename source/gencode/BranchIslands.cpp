#include "gencode/BranchIslands.h"
#include "core/memory/CodeMemory.h"
#include "core/threads/Lock.h"
#include "platform/Processor.h"

namespace {

struct Island {
    uint32_t code[4];
    uint32_t routine;
    Island* next;
};

constexpr uint32_t kBuckets = 256;
constinit Island* gIslands[kBuckets] = {};
constinit Lock<"gIslandsLock"> gIslandsLock;

Island* NewIsland(uint32_t routine, Island* next)
{
    void* const low = LowCodeMemoryNew(sizeof(Island));
    auto* const island = static_cast<Island*>(low ? low : NewCodeMemory(sizeof(Island)));
    if (!island)
        return nullptr;
    *island = {{
        0x3D800000 | routine >> 16,     // lis r12, upper half
        0x618C0000 | (routine & 0xFFFF),  // ori r12, r12, lower half
        0x7D8903A6,                     // mtctr r12
        0x4E800420,                     // bctr
    }, routine, next};
    FlushCodeRange(island->code, sizeof(island->code));
    return island;
}

}  // namespace

const uint32_t* BranchIslandTo(uint32_t address)
{
    std::lock_guard lock(gIslandsLock);
    Island*& first = gIslands[address / 16 % kBuckets];
    for (const Island* island = first; island; island = island->next)
        if (island->routine == address)
            return island->code;
    Island* const island = NewIsland(address, first);
    if (!island)
        return nullptr;
    first = island;
    return island->code;
}
