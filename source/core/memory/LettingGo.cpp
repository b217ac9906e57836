#include "core/memory/LettingGo.h"
#include "core/memory/AllocTracker.h"
#include "core/memory/MemoryWatch.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

// Blocks of 1, 2, 4, 8 and 16 KB that are kept for releasing things when memory has run out. The small ones are used first,
// because another thread may take what is given back to the heap.
static constinit std::array<std::atomic<void*>, 5> gReserve{};
static constinit std::atomic<bool> gLacksSome = true;  // one flag for all blocks, because it is checked very often
static constinit thread_local int32_t gLettingGo = 0;  // number of nested scopes in this thread
static constinit thread_local uint32_t gRefused = 0;    // number of failed allocations in this thread

static void FillReserveAgain()
{
    size_t size = 1 << 10;
    gLacksSome.exchange(false);  // not a plain store: this makes visible which blocks were taken before the flag was set
    for (std::atomic<void*>& block : gReserve) {
        if (!block.load(std::memory_order_relaxed) && !AllocIsRefused(size))
            free(block.exchange(malloc(size)));  // another thread may have filled the slot first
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

// Filled at the start of the program: memory may already be short when something is released for the first time.
[[maybe_unused]] static const bool gIsFilledAtStart = (FillReserve(), true);

LettingGo::LettingGo()
{
    if (!gLettingGo++)
        FillReserve();
}

LettingGo::~LettingGo()
{
    if (!--gLettingGo)
        FillReserve();  // what was released mostly leaves enough memory for the reserve
}

LettingGo::Paused::Paused() : m_scopes(std::exchange(gLettingGo, 0)) {}
LettingGo::Paused::~Paused() { gLettingGo = m_scopes; }

bool LettingGo::IsHere() { return gLettingGo; }

bool LettingGo::HasReserve()
{
    FillReserve();
    return std::ranges::all_of(gReserve, [](const std::atomic<void*>& block) { return block.load(std::memory_order_relaxed); });
}

// Called after each failed allocation. Returns true if it freed a block of the reserve, so that the caller can try again.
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
