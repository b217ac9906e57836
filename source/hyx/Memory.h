// Memory of the common library. It comes from the C library's heap, so that the outside libraries
// which share its blocks with the engine can free them.
#pragma once
#include <cstddef>

namespace fq::hyx {

// std::bad_alloc when memory is exhausted; Reallocate then leaves the old block as it was.
void* Allocate(size_t size);
void* Reallocate(void* block, size_t size);

// The same with null in place of the exception.
void* HyxAlloc(size_t size) noexcept;
void* ReallocateNoThrow(void* block, size_t size) noexcept;

size_t RoomIn(void* block) noexcept;  // at least as many bytes as were asked for; all can be used

void Free(void* block) noexcept;        // null is fine
void FreeArray(void* array) noexcept;   // a block whose 32-bit count lies before the array; null is fine

// Base of the objects that live on the library's own heap.
class DLLAlloced {
public:
    static void* operator new(size_t size) { return Allocate(size); }
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void operator delete(void* object) noexcept { Free(object); }
};

}  // namespace fq::hyx
