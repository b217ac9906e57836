#include "platform/Processor.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <cstring>
#include <mutex>
#include <sys/mman.h>
#include <unistd.h>

static constexpr uint32_t kCacheLine = 32;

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

bool MakeWritable(void* start, uint32_t length)
{
    const uintptr_t pageSize = uintptr_t(sysconf(_SC_PAGESIZE)), first = uintptr_t(start) & ~(pageSize - 1);
    return mprotect(reinterpret_cast<void*>(first), uintptr_t(start) + length - first, PROT_READ | PROT_WRITE | PROT_EXEC) == 0;
}

// The arena is a part of the program's own data: nothing that mmap hands out lies near enough to the text. What outside libraries
// throw comes through the code there, which has no unwind tables. One entry does for all of it: r1 points to the caller's frame,
// whose second word has the way back.
#define ARENA_SIZE 0x1000000
#define ARENA_SIZE_TEXT(size) ARENA_TEXT(size)
#define ARENA_TEXT(size) #size
asm(".pushsection .bss\n"
    ".balign 0x10000\n"
    ".globl gCodeArena\n"
    ".cfi_startproc\n"
    ".cfi_escape 0x0F, 3, 0x71, 0, 0x06\n"  // the caller's frame: what 0 bytes behind r1 is read there
    ".cfi_offset 65, 4\n"
    "gCodeArena: .space " ARENA_SIZE_TEXT(ARENA_SIZE) "\n"
    ".cfi_endproc\n"
    ".popsection");
extern "C" uint8_t gCodeArena[ARENA_SIZE];

// It is a row of blocks; free neighbours are joined on the search. What is known of them lies outside: a write between
// two units' code would cost the processor, or who emulates it, all that it has made of the code around.
struct CodeBlock {
    uint32_t units : 31;
    uint32_t used : 1;
};
static constexpr uint32_t kUnit = 2 * kCacheLine, kUnits = ARENA_SIZE / kUnit;
static CodeBlock gBlocks[kUnits];  // each where its first unit is
static constinit WordLock gArenaLock;
static CodeBlock* gFirstFree;  // nothing before it is free, so that thousands of small units don't make each other slow

static CodeBlock* Next(CodeBlock* block) { return block + block->units; }
static bool IsEnd(const CodeBlock* block) { return block == gBlocks + kUnits; }
static uint8_t* CodeOf(const CodeBlock* block) { return gCodeArena + (block - gBlocks) * kUnit; }

static CodeBlock* FirstFreeBlock()
{
    if (gBlocks[0].units)
        return gFirstFree;
    if (mprotect(gCodeArena, ARENA_SIZE, PROT_READ | PROT_WRITE | PROT_EXEC) != 0)
        return nullptr;
    gBlocks[0].units = kUnits;
    return gFirstFree = gBlocks;
}

static void Split(CodeBlock* block, uint32_t units)
{
    if (block->units == units)
        return;
    const uint32_t rest = block->units - units;
    block->units = units;
    *Next(block) = {rest, false};
}

void* CodeMemoryNew(uint32_t size)
{
    if (size > ARENA_SIZE)
        return nullptr;
    const uint32_t units = std::max((size + kUnit - 1) / kUnit, 1u);
    std::lock_guard lock(gArenaLock);
    for (CodeBlock* block = FirstFreeBlock(); block && !IsEnd(block); block = Next(block)) {
        if (block->used)
            continue;
        while (!IsEnd(Next(block)) && !Next(block)->used)
            block->units += Next(block)->units;
        if (block->units < units)
            continue;
        Split(block, units);
        block->used = true;
        if (block == gFirstFree)
            gFirstFree = Next(block);
        return memset(CodeOf(block), 0, units * kUnit);
    }
    return nullptr;
}

void CodeMemoryDispose(void* code)
{
    if (!code)
        return;
    std::lock_guard lock(gArenaLock);
    CodeBlock* const block = gBlocks + (static_cast<uint8_t*>(code) - gCodeArena) / kUnit;
    block->used = false;
    gFirstFree = std::min(gFirstFree, block);
}

extern "C" const char __executable_start[], etext[];
bool IsOwnCode(const void* code) { return code >= __executable_start && code < etext; }
