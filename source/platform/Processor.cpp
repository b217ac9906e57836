#include "platform/Processor.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <cstring>
#include <mutex>
#include <sys/mman.h>

static constexpr uint32_t kCacheLine = 32;
static constexpr uint32_t kArenaSize = 16 << 20;

void FlushCodeRange(const void* start, uint32_t length)
{
    const uintptr_t first = uintptr_t(start) & ~(kCacheLine - 1), end = uintptr_t(start) + length;
    for (uintptr_t line = first; line < end; line += kCacheLine)
        asm volatile("dcbst 0, %0" : : "r"(line) : "memory");
    asm volatile("sync" : : : "memory");
    for (uintptr_t line = first; line < end; line += kCacheLine)
        asm volatile("icbi 0, %0" : : "r"(line) : "memory");
    asm volatile("sync; isync" : : : "memory");
}

// The arena is a part of the program's own data: nothing that mmap hands out lies near enough to the text.
// It is a row of blocks, each behind a header of one cache line; free neighbours are joined on the search.
struct CodeBlock {
    uint32_t size;  // with the header
    bool used;
};
alignas(64 << 10) static uint8_t gArena[kArenaSize];
static constinit WordLock gArenaLock;
static CodeBlock* gFirstFree;  // nothing before it is free, so that thousands of small units don't make each other slow

static CodeBlock* Next(CodeBlock* block) { return reinterpret_cast<CodeBlock*>(reinterpret_cast<uint8_t*>(block) + block->size); }
static bool IsEnd(const CodeBlock* block) { return reinterpret_cast<const uint8_t*>(block) == gArena + kArenaSize; }

static CodeBlock* FirstFreeBlock()
{
    auto* first = reinterpret_cast<CodeBlock*>(gArena);
    if (first->size)
        return gFirstFree;
    if (mprotect(gArena, kArenaSize, PROT_READ | PROT_WRITE | PROT_EXEC) != 0)
        return nullptr;
    first->size = kArenaSize;
    return gFirstFree = first;
}

static void Split(CodeBlock* block, uint32_t size)
{
    if (block->size == size)
        return;
    uint32_t rest = block->size - size;
    block->size = size;
    *Next(block) = {rest, false};
}

void* CodeMemoryNew(uint32_t size)
{
    if (size > kArenaSize - 2 * kCacheLine)
        return nullptr;
    size = (size + 2 * kCacheLine - 1) & ~(kCacheLine - 1);
    std::lock_guard lock(gArenaLock);
    for (CodeBlock* block = FirstFreeBlock(); block && !IsEnd(block); block = Next(block)) {
        if (block->used)
            continue;
        while (!IsEnd(Next(block)) && !Next(block)->used)
            block->size += Next(block)->size;
        if (block->size < size)
            continue;
        Split(block, size);
        block->used = true;
        if (block == gFirstFree)
            gFirstFree = Next(block);
        return memset(reinterpret_cast<uint8_t*>(block) + kCacheLine, 0, size - kCacheLine);
    }
    return nullptr;
}

void CodeMemoryDispose(void* code)
{
    if (!code)
        return;
    std::lock_guard lock(gArenaLock);
    auto* const block = reinterpret_cast<CodeBlock*>(static_cast<uint8_t*>(code) - kCacheLine);
    block->used = false;
    gFirstFree = std::min(gFirstFree, block);
}
