#include "core/memory/MemoryManager.h"
#include <algorithm>
#include <cstring>

void ClearMem(void* data, uint32_t size)
{
    if (size)
        memset(data, 0, size);
}

void MoveBlock(const void* source, void* destination, uint32_t size)
{
    if (size)
        memmove(destination, source, size);
}

void SwapBlock(void* a, void* b, uint32_t size)
{
    auto left = static_cast<uint8_t*>(a), right = static_cast<uint8_t*>(b);
    std::swap_ranges(left, left + size, right);
}

int32_t BlockCmp(const void* a, const void* b, uint32_t size)
{
    if (!size || !memcmp(a, b, size))  // much faster than looking for the place
        return 0;
    auto left = static_cast<const uint8_t*>(a), right = static_cast<const uint8_t*>(b);
    auto [l, r] = std::mismatch(left, left + size, right);
    return l == left + size ? 0 : *l - *r;
}
