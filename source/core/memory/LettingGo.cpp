#include "core/memory/LettingGo.h"
#include "core/memory/AllocTracker.h"
#include "core/memory/MemoryWatch.h"
#include <atomic>

static constexpr size_t kReserveSize = 32 << 10;
static constinit std::atomic<void*> gReserve = nullptr;
static constinit thread_local int32_t gLettingGo = 0;  // scopes of this thread
static constinit thread_local uint32_t gRefused = 0;    // allocations of this thread that got nothing

static void FillReserve()
{
    if (!gReserve.load(std::memory_order_relaxed))
        free(gReserve.exchange(malloc(kReserveSize)));  // another thread may have come first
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

// Each allocation that fails comes by here.
bool FreeReserve()
{
    void* const reserve = gLettingGo ? gReserve.exchange(nullptr) : nullptr;
    free(reserve);
    gRefused += !reserve;
    return reserve;
}

MemoryWatch::MemoryWatch() : m_before(gRefused) {}
bool MemoryWatch::WasShort() const { return gRefused != m_before; }

DispensableMemory::DispensableMemory() : m_before(gRefused) {}
DispensableMemory::~DispensableMemory() { gRefused = m_before; }
