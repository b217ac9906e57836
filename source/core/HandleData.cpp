#include "core/HandleData.h"
#include "core/AllocTracker.h"
#include <algorithm>
#include <cstring>
#include <malloc.h>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

static uint32_t AlignmentFor(uint32_t size) { return size <= 1024 ? 8 : size <= 1'048'576 ? 16 : 4096; }

// Wraps to no more than the size when that is beyond every allocation.
static uint32_t RawSizeFor(uint32_t size)
{
    uint32_t alignment = AlignmentFor(size);
    return (size + (alignment == 8 ? sizeof(DataHeader) : alignment + 12) + 7) & ~7u;
}

static UPtr AlignedStart(uint32_t* raw, uint32_t size)
{
    uint32_t alignment = AlignmentFor(size);
    uint32_t count = size % 8 == 0 ? 8 : size % 8 == 4 ? 4 : 0;
    uintptr_t elements = (reinterpret_cast<uintptr_t>(raw) + alignment + count + 12) & ~(alignment - 1);
    return reinterpret_cast<UPtr>(elements - count);
}

static UPtr AllocationOf(UPtr data)
{
    uint32_t* raw = HeaderOf(data)->raw;
    return raw ? reinterpret_cast<UPtr>(raw) : data - sizeof(DataHeader);
}

// Shows the sanitizer where the data ends: its allocation is longer.
static void MarkEnd(UPtr data)
{
#ifdef __SANITIZE_ADDRESS__
    DataHeader* header = HeaderOf(data);
    UPtr end = AllocationOf(data) + (header->raw ? *header->raw : RawSizeFor(header->size));
    ASAN_UNPOISON_MEMORY_REGION(data, header->size);
    ASAN_POISON_MEMORY_REGION(data + header->size, end - (data + header->size));
#endif
}

UPtr NewData(uint32_t size)
{
    uint32_t rawSize = RawSizeFor(size);
    if (rawSize <= size || AllocIsRefused(rawSize))
        return nullptr;
    uint32_t alignment = AlignmentFor(size);
    void* block = alignment == 8 ? malloc(rawSize) : memalign(alignment, rawSize);
    if (!block)
        return nullptr;
    UPtr data = static_cast<UPtr>(block) + sizeof(DataHeader);
    uint32_t* raw = nullptr;
    if (alignment > 8) {
        raw = static_cast<uint32_t*>(block);
        *raw = rawSize;
        data = AlignedStart(raw, size);
    }
    *HeaderOf(data) = {size, raw};
    MarkEnd(data);
    return data;
}

void DisposeData(UPtr data) { free(AllocationOf(data)); }

static UPtr MoveToNewData(UPtr data, uint32_t size)
{
    UPtr moved = NewData(size);
    if (!moved)
        return nullptr;
    memcpy(moved, data, std::min(size, HeaderOf(data)->size));
    DisposeData(data);
    return moved;
}

static UPtr Reallocate(UPtr data, uint32_t size)
{
    DataHeader* header = HeaderOf(data);
    bool hasRaw = header->raw;
    uint32_t rawSize = hasRaw ? *header->raw + (size - header->size) : RawSizeFor(size);
    if (rawSize <= size || AllocIsRefused(rawSize))
        return nullptr;
    size_t offset = data - AllocationOf(data);
    void* block = realloc(AllocationOf(data), rawSize);
    if (!block)
        return nullptr;
    data = static_cast<UPtr>(block) + offset;
    HeaderOf(data)->size = size;
    if (hasRaw) {
        HeaderOf(data)->raw = static_cast<uint32_t*>(block);
        *HeaderOf(data)->raw = rawSize;
    }
    return data;
}

UPtr ResizeData(UPtr data, uint32_t size)
{
    DataHeader* header = HeaderOf(data);
    if (AlignmentFor(size) != AlignmentFor(header->size))
        return MoveToNewData(data, size);
    if (header->raw && size > header->size && size <= *header->raw - (data - AllocationOf(data)))
        header->size = size;
    else
        data = Reallocate(data, size);
    if (data)
        MarkEnd(data);
    return data;
}
