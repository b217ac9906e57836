#include "core/memory/LettingGo.h"
#include "core/memory/AllocTracker.h"
#include "core/memory/MemoryWatch.h"
#include <algorithm>
#include <array>
#include <atomic>

// Blocks of 1, 2, 4, 8 and 16 KB. The small ones go first: another thread may take what was given back to the heap.
static constinit std::array<std::atomic<void*>, 5> gReserve{};
static constinit std::atomic<bool> gLacksSome = true;  // each change of anything comes by, so one look must do
static constinit thread_local int32_t gLettingGo = 0;  // scopes of this thread
static constinit thread_local uint32_t gRefused = 0;    // allocations of this thread that got nothing

static void FillReserveAgain()
{
    size_t size = 1 << 10;
    gLacksSome.exchange(false);  // not just a store: the block that was taken before somebody set it is seen to be gone
    for (std::atomic<void*>& block : gReserve) {
        if (!block.load(std::memory_order_relaxed) && !AllocIsRefused(size))
            free(block.exchange(malloc(size)));  // another thread may have come first
        if (!block.load(std::memory_order_relaxed))
            gLacksSome = true;
        size *= 2;
    }
}

static void FillReserve()
{
    if (gLacksSome.load(std::memory_order_relaxed)) [[unlikely]]
        FillReserveAgain();
}

// From the beginning: the first who lets go may lack memory already.
[[maybe_unused]] static const bool gIsFilledAtStart = (FillReserve(), true);

LettingGo::LettingGo()
{
    if (!gLettingGo++)
        FillReserve();
}

LettingGo::~LettingGo()
{
    if (!--gLettingGo)
        FillReserve();  // mostly what has gone leaves room for it
}

bool LettingGo::IsHere() { return gLettingGo; }

bool LettingGo::HasReserve()
{
    FillReserve();
    return std::ranges::all_of(gReserve, [](const std::atomic<void*>& block) { return block.load(std::memory_order_relaxed); });
}

// Each allocation that fails comes by here.
bool FreeReserve()
{
    if (gLettingGo)
        for (std::atomic<void*>& each : gReserve)
            if (void* const block = each.exchange(nullptr)) {
                gLacksSome = true;
                free(block);
                return true;
            }
    gRefused++;
    return false;
}

MemoryWatch::MemoryWatch() : m_before(gRefused) {}
bool MemoryWatch::WasShort() const { return gRefused != m_before; }

DispensableMemory::DispensableMemory() : m_before(gRefused) {}
DispensableMemory::~DispensableMemory() { gRefused = m_before; }
