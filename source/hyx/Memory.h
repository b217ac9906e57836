// Memory of the common library. It comes from the C library's heap, so that the outside libraries
// which share its blocks with the engine can free them.
#pragma once
#include "core/Types.h"
#include "core/memory/AllocTracker.h"
#include <cstddef>
#include <cstdlib>
#include <new>

namespace fq::hyx {

// std::bad_alloc when memory is exhausted; Reallocate then leaves the old block as it was.
inline void* Allocate(size_t size);
void* Reallocate(OrNull<void*> block, size_t size);

// The same with null in place of the exception.
inline void* HyxAlloc(size_t size) noexcept { return TrackedMalloc(size); }
void* ReallocateNoThrow(OrNull<void*> block, size_t size) noexcept;

constexpr size_t kSmallestBlock = 8;  // that the C library gives, whatever was asked for
size_t RoomIn(void* block) noexcept;  // at least as many bytes as were asked for; all can be used

inline void Free(OrNull<void*> block) noexcept { std::free(block); }
void FreeArray(OrNull<void*> countedArray) noexcept;          // a block whose 32-bit count lies before the array

[[noreturn]] void ThrowBadAlloc();
inline void* Allocate(size_t size)
{
    void* const block = HyxAlloc(size);
    if (!block)
        ThrowBadAlloc();
    return block;
}

// Base of the objects that live on the library's own heap.
class DLLAlloced {
public:
    static void* operator new(size_t size) { return Allocate(size); }
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void operator delete(void* object) noexcept { Free(object); }
};

}  // namespace fq::hyx
