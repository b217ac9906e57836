// The functions behind the global operators new and delete. They work before any service has started and after all
// services have stopped.
#pragma once
#include "core/ServiceRegistry.h"
#include "platform/OutsideApi.h"
#include <cstdlib>

// Called before every allocation of the engine, handles included; returning true makes the allocation fail. Null
// except in tests, which use it to make the n-th allocation fail (tests/support/FailingMemory.h).
using AllocRefuseProc = bool (*)(size_t size);
extern AllocRefuseProc gAllocRefuseProc;
inline bool AllocIsRefused(size_t size) { return gAllocRefuseProc && gAllocRefuseProc(size); }

// Returns the reserved memory to the heap, for a thread that may use it (core/memory/LettingGo.h). Returns false if
// another attempt to allocate is useless.
bool FreeReserve();

template <class Allocate> [[gnu::noinline]] auto AllocateFromReserve(size_t size, Allocate allocate) -> decltype(allocate())
{
    while (FreeReserve())
        if (const auto block = AllocIsRefused(size) ? nullptr : allocate())
            return block;
    return nullptr;
}
// Returns the result of allocate(), which may use the reserved memory. Returns null if neither the heap nor the
// reserve has enough memory.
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

CPP_API MgErr TrackedMallocStartup();   // returns kNotSupportedErr: this engine tracks no allocations
CPP_API MgErr TrackedMallocShutdown();

IServiceObject* TrackedMallocFreeService();
