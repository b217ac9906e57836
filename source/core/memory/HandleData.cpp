#include "core/memory/HandleData.h"
#include "core/memory/MemoryWatch.h"
#include <algorithm>
#include <cstring>
#include <malloc.h>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

#ifdef __SANITIZE_ADDRESS__
UPtr MarkEnd(UPtr data)
{
    DataHeader* header = HeaderOf(data);
    UPtr end = data + header->size + 1;
    if (header->raw) {
        ASAN_UNPOISON_MEMORY_REGION(data, end - data);
        ASAN_POISON_MEMORY_REGION(end, AllocationOf(data) + header->raw->size - end);
    }
    end[-1] = 0;
    return data;
}
#endif

// Stores in the data's header where their allocation is and how far they can grow in it. Data that grow beyond the limit of their
// alignment must move, and arrays have less than 1 GB.
static UPtr SetAllocation(UPtr data, LargeAllocation* raw, uint32_t rawSize)
{
    DataHeader* const header = HeaderOf(data);
    const uint32_t room = rawSize - uint32_t(data - reinterpret_cast<UPtr>(raw)) - 1;
    header->raw = raw;
    *raw = {rawSize, std::max(header->size, std::min(room, header->size <= kMiddlingData ? kMiddlingData : 0x3FFFFFFF))};
    return MarkEnd(data);
}

// Allocates large data by allocate(alignment, size). The block is large enough to align the data even if allocate ignores the alignment.
template <class Allocate> static UPtr MakeLargeData(uint32_t size, Allocate allocate)
{
    uint32_t alignment = AlignmentFor(size);
    uint32_t rawSize = (size + alignment + 12 + 8) & ~7u;
    if (rawSize <= size)
        return nullptr;
    const auto raw = static_cast<LargeAllocation*>(AllocateOrUseReserve(rawSize, [=] { return allocate(alignment, rawSize); }));
    if (!raw)
        return nullptr;
    uint32_t count = size % 8 == 0 ? 8 : size % 8 == 4 ? 4 : 0;
    uintptr_t elements = (reinterpret_cast<uintptr_t>(raw) + alignment + count + 12) & ~(alignment - 1);
    auto data = reinterpret_cast<UPtr>(elements - count);
    HeaderOf(data)->size = size;
    return SetAllocation(data, raw, rawSize);
}

UPtr NewLargeData(uint32_t size) { return MakeLargeData(size, memalign); }

// Returns cleared data. Large ones come from calloc(), which doesn't touch fresh memory because it is zero already.
UPtr NewClearData(uint32_t size)
{
    if (size > kSmallData)
        return MakeLargeData(size, [](uint32_t, uint32_t rawSize) { return calloc(1, rawSize); });
    const UPtr data = NewData(size);
    if (data)
        memset(data, 0, size);
    return data;
}

static UPtr MoveToNewData(UPtr data, uint32_t size)
{
    UPtr moved = NewData(size);
    if (!moved)
        return nullptr;
    memcpy(moved, data, std::min(size, HeaderOf(data)->size));
    DisposeData(data);
    return moved;
}

// Resizes the allocation. The data, their header and the bytes before them keep their offsets in it.
static UPtr Reallocate(UPtr data, uint32_t size, uint32_t rawSize)
{
    if (rawSize <= size)
        return nullptr;
    size_t offset = data - AllocationOf(data);
    const auto block = static_cast<UPtr>(AllocateOrUseReserve(rawSize, [=] { return realloc(AllocationOf(data), rawSize); }));
    if (!block)
        return nullptr;
    HeaderOf(block + offset)->size = size;
    return block + offset;
}

static UPtr ReallocateIfThereIsRoom(UPtr data, uint32_t size, uint32_t rawSize)
{
    const DispensableMemory room;
    return Reallocate(data, size, rawSize);
}

UPtr ResizeAllocation(UPtr data, uint32_t size)
{
    DataHeader* header = HeaderOf(data);
    if (AlignmentFor(size) != AlignmentFor(header->size))
        return MoveToNewData(data, size);
    if (!header->raw) {
        const UPtr moved = Reallocate(data, size, sizeof(DataHeader) + size + 1);
        return moved ? MarkEnd(moved) : nullptr;
    }
    uint32_t offset = data - AllocationOf(data);
    // Data that grow by a little will probably grow again. They get room for half as much again, which avoids most moves.
    const bool growsBySteps = size > header->size && size - header->size < size / 8;
    const uint32_t tight = (offset + size + 8) & ~7u, roomy = tight + size / 2;
    UPtr moved = growsBySteps ? ReallocateIfThereIsRoom(data, size, roomy) : nullptr;
    const uint32_t rawSize = moved ? roomy : tight;
    if (!moved)
        moved = Reallocate(data, size, tight);
    if (!moved)
        return nullptr;
    return SetAllocation(moved, reinterpret_cast<LargeAllocation*>(moved - offset), rawSize);
}
