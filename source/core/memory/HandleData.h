// The data of handles. Only the memory manager uses this, and what makes arrays and texts grow by single elements: a call to ask
// for the size would take longer than the rest.
//
// Its header lies directly below it. Large data is aligned for the elements behind a count of 4 or 8 bytes; it
// then begins somewhere inside its allocation, which begins with its own size.
#pragma once
#include "core/memory/AllocTracker.h"
#include "core/memory/MemoryManager.h"

// The data of a handle, as NewData makes them: with a header directly below.
using HandleBlock = UPtr;

constexpr uint32_t kSmallData = 1024;

struct LargeAllocation {
    uint32_t size;
    uint32_t limit;  // the greatest size that the data can take where they are
};
struct DataHeader {
    uint32_t size;
    LargeAllocation* raw;  // of large data; null: the allocation begins with this header
};
static_assert(sizeof(DataHeader) == 8);

inline DataHeader* HeaderOf(HandleBlock data) { return reinterpret_cast<DataHeader*>(data) - 1; }
inline UPtr AllocationOf(HandleBlock data)
{
    LargeAllocation* raw = HeaderOf(data)->raw;
    return raw ? reinterpret_cast<UPtr>(raw) : data - sizeof(DataHeader);
}

UPtr NewLargeData(uint32_t size);
UPtr NewClearData(uint32_t size);  // all zero

// Null when memory is exhausted.
inline UPtr NewData(uint32_t size)
{
    if (size > kSmallData)
        return NewLargeData(size);
    auto header = static_cast<DataHeader*>(TrackedMalloc(sizeof(DataHeader) + size));
    if (!header)
        return nullptr;
    *header = {size, nullptr};
    return reinterpret_cast<UPtr>(header + 1);
}

inline void DisposeData(HandleBlock data) { TrackedFree(AllocationOf(data)); }

constexpr uint32_t kMiddlingData = 1'048'576;
constexpr uint32_t AlignmentFor(uint32_t size) { return size <= kSmallData ? 8 : size <= kMiddlingData ? 16 : 4096; }

// Shows the sanitizer where large data ends: its allocation is longer.
#ifdef __SANITIZE_ADDRESS__
UPtr MarkEnd(UPtr data);
#else
inline UPtr MarkEnd(HandleBlock data) { return data; }
#endif

// Whether large data got their new size without leaving their place. Those that grow piece by piece mostly do.
inline bool GrowsInPlace(HandleBlock data, uint32_t size)
{
    DataHeader* const header = HeaderOf(data);
    if (!header->raw || size - header->size - 1 >= header->raw->limit - header->size)  // only if the old size < size <= limit
        return false;
    header->size = size;
    MarkEnd(data);
    return true;
}

// Where the data lies now; null when memory is exhausted, and then nothing has changed.
UPtr ResizeAllocation(HandleBlock data, uint32_t size);
inline UPtr ResizeData(HandleBlock data, uint32_t size) { return GrowsInPlace(data, size) ? data : ResizeAllocation(data, size); }

// Each thread counts for itself and adds that up now and then: threads that write to one place slow each other down. So the totals
// miss what other threads have done just before.
extern constinit thread_local MemCounters gOwnCounters;

// DSSetHandleSize for data that stay in their place; false: they have to move, and nothing has changed.
inline bool GrowHandleInPlace(UHandle handle, uint32_t size)
{
    if (!GrowsInPlace(*handle, size))
        return false;
    gOwnCounters.resizes++;
    return true;
}
