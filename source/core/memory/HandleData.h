// The data of handles. Only the memory manager uses this, and code that makes arrays and texts grow by single
// elements, for which a function call to ask for the size would be too slow.
//
// A header lies directly before the data, and a 0 behind it, so that functions of C can read texts. Large data is
// placed so that elements behind a count of 4 or 8 bytes are aligned. So it begins somewhere inside its allocation,
// whose first word is the allocation's size.
#pragma once
#include "core/memory/AllocTracker.h"
#include "core/memory/MemoryManager.h"

constexpr uint32_t kSmallData = 1024;

struct LargeAllocation {
    uint32_t size;
    uint32_t limit;  // the largest size that the data can reach without moving
};
struct DataHeader {
    uint32_t size;
    LargeAllocation* raw;  // allocation of large data; null: the allocation begins with this header
};
static_assert(sizeof(DataHeader) == 8);

// In all functions of this file, `data` comes from NewData.
inline DataHeader* HeaderOf(UPtr data) { return reinterpret_cast<DataHeader*>(data) - 1; }
inline UPtr AllocationOf(UPtr data)
{
    LargeAllocation* raw = HeaderOf(data)->raw;
    return raw ? reinterpret_cast<UPtr>(raw) : data - sizeof(DataHeader);
}

// Writes the 0 behind the data. Also tells the sanitizer where large data ends, because its allocation is longer.
#ifdef __SANITIZE_ADDRESS__
UPtr MarkEnd(UPtr data);
#else
inline UPtr MarkEnd(UPtr data)
{
    volatile uint8_t& end = data[HeaderOf(data)->size];  // volatile, or compilers may skip a look at new memory
    if (end)  // writing would make the system provide a page that is only reserved, and zero already
        end = 0;
    return data;
}
#endif

UPtr NewLargeData(uint32_t size);
UPtr NewClearData(uint32_t size);  // filled with zero

// Returns null if memory is exhausted.
inline UPtr NewData(uint32_t size)
{
    if (size > kSmallData)
        return NewLargeData(size);
    auto header = static_cast<DataHeader*>(TrackedMalloc(sizeof(DataHeader) + size + 1));
    if (!header)
        return nullptr;
    *header = {size, nullptr};
    return MarkEnd(reinterpret_cast<UPtr>(header + 1));
}

inline void DisposeData(UPtr data) { TrackedFree(AllocationOf(data)); }

constexpr uint32_t kMiddlingData = 1'048'576;
constexpr uint32_t AlignmentFor(uint32_t size) { return size <= kSmallData ? 8 : size <= kMiddlingData ? 16 : 4096; }

// Tries to enlarge the data without moving it. Returns whether the data has its new size. This mostly works for large
// data that grows step by step.
inline bool GrowsInPlace(UPtr data, uint32_t size)
{
    DataHeader* const header = HeaderOf(data);
    if (!header->raw || size - header->size - 1 >= header->raw->limit - header->size)  // true only if old size < size <= limit
        return false;
    header->size = size;
    MarkEnd(data);
    return true;
}

// Resizes the data and returns its new address. Returns null if memory is exhausted; nothing has changed then.
UPtr ResizeAllocation(UPtr data, uint32_t size);
inline UPtr ResizeData(UPtr data, uint32_t size) { return GrowsInPlace(data, size) ? data : ResizeAllocation(data, size); }

// Each thread has its own counters and adds them to the totals now and then, because threads that write to the same
// address slow each other down. So the totals may lack the latest changes of other threads.
extern constinit thread_local MemCounters gOwnCounters;

// Does what DSSetHandleSize does, if the data needn't move. Otherwise it returns false and changes nothing.
inline bool GrowHandleInPlace(UHandle handle, uint32_t size)
{
    if (!GrowsInPlace(*handle, size))
        return false;
    gOwnCounters.resizes++;
    return true;
}
