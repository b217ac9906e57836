// Memory of the common library. It comes from the C library's heap, because outside libraries free blocks
// that the engine allocated, and the other way round.
#pragma once
#include "core/Types.h"
#include "core/memory/AllocTracker.h"
#include <cstddef>
#include <cstdlib>
#include <new>

namespace fq::hyx {

// Allocate and Reallocate throw std::bad_alloc when memory is exhausted. A failed Reallocate leaves the old
// block unchanged.
inline void* Allocate(size_t size);
void* Reallocate(OrNull<void*> block, size_t size);

// HyxAlloc and ReallocateNoThrow return null when memory is exhausted.
inline void* HyxAlloc(size_t size) noexcept { return TrackedMalloc(size); }
void* ReallocateNoThrow(OrNull<void*> block, size_t size) noexcept;

constexpr size_t kSmallestBlock = 8;  // the C library never allocates a smaller block
size_t RoomIn(void* block) noexcept;  // returns the usable size of the block, which may exceed the size requested

inline void Free(OrNull<void*> block) noexcept { std::free(block); }
void FreeArray(OrNull<void*> countedArray) noexcept;          // frees an array that has its 32-bit count before its first element

[[noreturn]] void ThrowBadAlloc();
inline void* Allocate(size_t size)
{
    void* const block = HyxAlloc(size);
    if (!block)
        ThrowBadAlloc();
    return block;
}

// Base of classes whose objects are allocated with the library's Allocate and Free.
class DLLAlloced {
public:
    static void* operator new(size_t size) { return Allocate(size); }
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void operator delete(void* object) noexcept { Free(object); }
};

}  // namespace fq::hyx
