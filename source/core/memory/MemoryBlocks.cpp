#include "core/memory/MemoryManager.h"
#include <algorithm>
#include <bit>
#include <cstring>

// Clears a block whose size is one to two words.
template <class Word> static void ClearTwoWords(uint8_t* data, uint32_t size)
{
    memset(data, 0, sizeof(Word));
    memset(data + size - sizeof(Word), 0, sizeof(Word));
}

struct FourWords {
    uint32_t a, b, c, d;
};

// Clears a small block. For few bytes the preparations of the C library's memset() take longer than the clearing. The attribute
// keeps the compiler from replacing the loop by that function.
[[gnu::optimize("no-tree-loop-distribute-patterns")]] static void ClearFew(uint8_t* data, uint32_t size)
{
    for (; size > 2 * sizeof(FourWords); size -= sizeof(FourWords), data += sizeof(FourWords))
        memset(data, 0, sizeof(FourWords));
    if (size >= sizeof(FourWords))
        ClearTwoWords<FourWords>(data, size);
    else if (size >= 8)
        ClearTwoWords<uint64_t>(data, size);
    else if (size >= 4)
        ClearTwoWords<uint32_t>(data, size);
    else
        for (; size; size--)
            *data++ = 0;
}

void ClearMem(void* data, uint32_t size)
{
    if (size <= 512)
        ClearFew(static_cast<uint8_t*>(data), size);
    else
        memset(data, 0, size);
}

// Moves a block whose size is one to two words. The first and the last word may overlap, and so may source and destination:
// everything is read before anything is written.
template <class Word> static void MoveTwoWords(const void* source, void* destination, uint32_t size)
{
    const uint32_t last = size - sizeof(Word);
    Word words[2];
    memcpy(&words[0], source, sizeof(Word));
    memcpy(&words[1], static_cast<const uint8_t*>(source) + last, sizeof(Word));
    memcpy(destination, &words[0], sizeof(Word));
    memcpy(static_cast<uint8_t*>(destination) + last, &words[1], sizeof(Word));
}

// Moves a block. Most blocks are short, such as single numbers or a few characters: for them the C library would take longer to
// check the size than to move the bytes.
void MoveBlock(OrNull<const void*> source, void* destination, uint32_t size)
{
    if (size > 32) {
        if (source != destination)  // the C library would copy the block even then
            memmove(destination, source, size);
    } else if (size > 16)
        MoveTwoWords<FourWords>(source, destination, size);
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

// Returns the difference between the first bytes that differ. `left` and `right` must be different.
static int32_t DifferenceOf(uint32_t left, uint32_t right)
{
    static_assert(std::endian::native == std::endian::big);
    const int32_t behind = 24 - (std::countl_zero(left ^ right) & ~7);
    return int32_t(left >> behind & 0xFF) - int32_t(right >> behind & 0xFF);
}

static int32_t FirstDifference(const uint8_t* a, const uint8_t* b, uint32_t size)
{
    uint32_t left, right;
    const auto differ = [&](uint32_t at) {
        memcpy(&left, a + at, sizeof left);
        memcpy(&right, b + at, sizeof right);
        return left != right;
    };
    if (size < sizeof left) {
        for (; size && *a == *b; size--, a++, b++) {
        }
        return size ? *a - *b : 0;
    }
    const uint32_t last = size - sizeof left;  // the last word may overlap with bytes that were compared already
    for (uint32_t at = 0; at < last; at += sizeof left)
        if (differ(at))
            return DifferenceOf(left, right);
    return differ(last) ? DifferenceOf(left, right) : 0;
}

// Compares long blocks. memcmp() is the fastest for equal blocks, but doesn't tell how others differ. This is a separate
// function, so that short blocks need no stack frame.
[[gnu::noinline]] static int32_t CompareLong(const uint8_t* a, const uint8_t* b, uint32_t size)
{
    return memcmp(a, b, size) ? FirstDifference(a, b, size) : 0;
}

// Compares the first bytes separately, because most blocks that differ do so near their start.
int32_t BlockCmp(const void* a, const void* b, uint32_t size)
{
    constexpr uint32_t kNear = 32;
    auto left = static_cast<const uint8_t*>(a), right = static_cast<const uint8_t*>(b);
    if (size <= kNear)
        return FirstDifference(left, right, size);
    const int32_t difference = FirstDifference(left, right, kNear);
    return difference ? difference : CompareLong(left + kNear, right + kNear, size - kNear);
}
