#include "core/memory/MemoryManager.h"
#include <algorithm>
#include <cstring>

void ClearMem(void* data, uint32_t size)
{
    if (size)
        memset(data, 0, size);
}

// One to two words. Their first and last one may overlap, and so may the ranges: all is read before anything is written.
template <class Word> static void MoveTwoWords(const void* source, void* destination, uint32_t size)
{
    const uint32_t last = size - sizeof(Word);
    Word words[2];
    memcpy(&words[0], source, sizeof(Word));
    memcpy(&words[1], static_cast<const uint8_t*>(source) + last, sizeof(Word));
    memcpy(destination, &words[0], sizeof(Word));
    memcpy(static_cast<uint8_t*>(destination) + last, &words[1], sizeof(Word));
}

// Most blocks are short: single numbers, a few characters. The C library takes longer to see that than to move them.
void MoveBlock(const void* source, void* destination, uint32_t size)
{
    if (size > 16)
        memmove(destination, source, size);
    else if (size >= 8)
        MoveTwoWords<uint64_t>(source, destination, size);
    else if (size >= 4)
        MoveTwoWords<uint32_t>(source, destination, size);
    else if (size >= 2)
        MoveTwoWords<uint16_t>(source, destination, size);
    else if (size)
        *static_cast<uint8_t*>(destination) = *static_cast<const uint8_t*>(source);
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
