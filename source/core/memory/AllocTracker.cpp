#include "core/memory/AllocTracker.h"
#include "core/memory/MemoryManager.h"

constinit AllocRefuseProc gAllocRefuseProc = nullptr;

MgErr TrackedMallocStartup() { return kNotSupportedErr; }
MgErr TrackedMallocShutdown() { return kNoErr; }

IServiceObject* TrackedMallocFreeService()
{
    static BasicService service("TrackedMallocFree", {MemoryManagerService()});
    return &service;
}

void* operator new(size_t size, const std::nothrow_t&) noexcept { return TrackedMalloc(size ? size : 1); }
void* operator new(size_t size)
{
    if (void* block = operator new(size, std::nothrow))
        return block;
    throw std::bad_alloc();
}
void operator delete(void* block) noexcept { TrackedFree(block); }

// The standard versions of the following operators would call the ones defined in this file. But the address sanitizer replaces
// each operator that is missing here, and then reports blocks that were allocated by one and freed by the other.
void* operator new[](size_t size) { return operator new(size); }
void* operator new[](size_t size, const std::nothrow_t&) noexcept { return operator new(size, std::nothrow); }
void operator delete[](void* block) noexcept { TrackedFree(block); }
void operator delete(void* block, size_t) noexcept { TrackedFree(block); }
void operator delete[](void* block, size_t) noexcept { TrackedFree(block); }
void operator delete(void* block, const std::nothrow_t&) noexcept { TrackedFree(block); }
void operator delete[](void* block, const std::nothrow_t&) noexcept { TrackedFree(block); }
