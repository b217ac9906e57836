// The one pair of functions behind the global operators new and delete. It works before any service
// has started and after all have stopped.
#pragma once
#include "core/ServiceRegistry.h"
#include "platform/OutsideApi.h"
#include <cstdlib>

// Asked before every allocation of the engine, handles included; true refuses it. Tests make
// the n-th allocation fail with it (tests/support/FailingMemory.h); null otherwise.
using AllocRefuseProc = bool (*)(size_t size);
extern AllocRefuseProc gAllocRefuseProc;
inline bool AllocIsRefused(size_t size) { return gAllocRefuseProc && gAllocRefuseProc(size); }

// Gives the reserve back to the heap, for a thread that lets go (core/memory/LettingGo.h). False: try no more.
bool FreeReserve();

template <class Allocate> [[gnu::noinline]] auto AllocateFromReserve(size_t size, Allocate allocate) -> decltype(allocate())
{
    while (FreeReserve())
        if (const auto block = AllocIsRefused(size) ? nullptr : allocate())
            return block;
    return nullptr;
}
// What allocate() gives. Null: neither the heap nor the reserve has as much.
template <class Allocate> [[gnu::always_inline]] inline auto AllocateOrUseReserve(size_t size, Allocate allocate) -> decltype(allocate())
{
    const auto block = AllocIsRefused(size) ? nullptr : allocate();
    return block ? block : AllocateFromReserve(size, allocate);
}

inline void* TrackedMalloc(size_t size)
{
    return AllocateOrUseReserve(size, [=] { return malloc(size); });
}
inline void TrackedFree(OrNull<void*> block) { free(block); }

OUTSIDE_API MgErr TrackedMallocStartup();   // kNotSupportedErr: nothing is tracked here
OUTSIDE_API MgErr TrackedMallocShutdown();

IServiceObject* TrackedMallocFreeService();
