/*
 * Implements the library's reallocation in a throwing and a non-throwing form, and the release of
 * arrays with a leading count.
 */
#include "hyx/Memory.h"
#include "core/ExportedInline.h"
#include "core/Types.h"
#include "core/memory/AllocTracker.h"
#include <cstdint>
#include <cstdlib>
#include <malloc.h>
#include <new>

namespace fq::hyx {

void* ReallocateNoThrow(OrNull<void*> block, size_t size) noexcept
{
    const auto reallocate = [=] { return std::realloc(block, size); };
    return size ? AllocateOrUseReserve(size, reallocate) : reallocate();  // size 0 frees the block
}
size_t RoomIn(void* block) noexcept { return malloc_usable_size(block); }

void ThrowBadAlloc() { throw std::bad_alloc(); }

void* Reallocate(OrNull<void*> block, size_t size)
{
    void* moved = ReallocateNoThrow(block, size);
    // Null is a failure only for a nonzero size; with size 0 the block has just been freed.
    if (!moved && size)
        throw std::bad_alloc();
    return moved;
}

void FreeArray(OrNull<void*> countedArray) noexcept
{
    // The block starts at the count, 4 bytes before the first element.
    if (countedArray)
        Free(static_cast<uint32_t*>(countedArray) - 1);
}

// Outside libraries also look these functions up by name.
[[gnu::used]] static const ExportedInline kExported[] = {
    Allocate, HyxAlloc, Free,
};

}  // namespace fq::hyx
