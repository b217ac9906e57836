#include "platform/Processor.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>
#include <new>
#include <sys/mman.h>
#include <utility>

// Records by which the C++ library finds the unwind tables of code that is made at run time. __register_frame
// would allocate them, and would write to them even if there was no memory.
struct RegisteredFrames {
    void* words[16];  // it needs seven
};
extern "C" void __register_frame_info(const void* frames, RegisteredFrames* registered);

// The first arena is part of the program's own data, because mmap returns no memory near enough to the text.
// Exceptions of outside libraries pass through the code there, which has no unwind tables of its own. One
// entry serves the whole arena: r1 points to the caller's frame, whose second word has the return address.
#define ARENA_SIZE 0x1000000
#define ARENA_SIZE_TEXT(size) ARENA_TEXT(size)
#define ARENA_TEXT(size) #size
asm(".pushsection .bss\n"
    ".balign 0x10000\n"
    ".globl gCodeArena\n"
    ".cfi_startproc\n"
    ".cfi_escape 0x0F, 3, 0x71, 0, 0x06\n"  // the caller's frame: the word at r1 + 0
    ".cfi_offset 65, 4\n"
    "gCodeArena: .space " ARENA_SIZE_TEXT(ARENA_SIZE) "\n"
    ".cfi_endproc\n"
    ".popsection");
extern "C" uint8_t gCodeArena[ARENA_SIZE];

namespace {

constexpr uint32_t kUnit = 64;  // two cache lines
constexpr int kRunnable = PROT_READ | PROT_WRITE | PROT_EXEC;

// The unwind table for an arena that is added later, with the same entry as the first arena's.
struct UnwindTable {
    uint32_t commonLength = 12, commonId = 0;
    std::array<uint8_t, 8> common{1, 0, 4, 0x7C, 65};  // version 1, addresses by 4, offsets by -4, return address in register 65
    uint32_t length = 20, toCommon = 20, start, size;
    std::array<uint8_t, 8> rules{0x0F, 3, 0x71, 0, 0x06, 0x11, 65, 0x7F};
    uint32_t end = 0;
};

// An arena is a row of blocks; a search joins neighbouring free blocks. The records of the blocks lie outside
// the arena: a write between the code of two units would make the processor, or its emulator, discard what it
// has prepared of the code around it.
struct CodeBlock {
    uint32_t units : 31;
    uint32_t used : 1;
};

class Arena {
public:
    constexpr Arena() = default;
    Arena(uint8_t* code, CodeBlock* blocks, uint32_t units) : m_code(code), m_blocks(blocks), m_units(units), m_firstFree(blocks) { *blocks = {units, false}; }
    bool Holds(const void* code) const { return uintptr_t(code) - uintptr_t(m_code) < uint64_t(m_units) * kUnit; }
    void* Take(uint32_t units);
    void GiveBack(const void* code);

private:
    static CodeBlock* Next(CodeBlock* block) { return block + block->units; }
    bool IsEnd(const CodeBlock* block) const { return block == m_blocks + m_units; }
    static void Split(CodeBlock* block, uint32_t units);

    uint8_t* m_code = nullptr;
    CodeBlock* m_blocks = nullptr;     // the record of a block is at the index of its first unit
    uint32_t m_units = 0;
    CodeBlock* m_firstFree = nullptr;  // no block before it is free; keeps allocation fast with thousands of small units
};

void Arena::Split(CodeBlock* block, uint32_t units)
{
    if (block->units == units)
        return;
    const uint32_t rest = block->units - units;
    block->units = units;
    *Next(block) = {rest, false};
}

void* Arena::Take(uint32_t units)
{
    for (CodeBlock* block = m_firstFree; !IsEnd(block); block = Next(block)) {
        if (block->used)
            continue;
        while (!IsEnd(Next(block)) && !Next(block)->used)
            block->units += Next(block)->units;
        if (block->units < units)
            continue;
        Split(block, units);
        block->used = true;
        if (block == m_firstFree)
            m_firstFree = Next(block);
        return memset(m_code + (block - m_blocks) * kUnit, 0, units * kUnit);
    }
    return nullptr;
}

void Arena::GiveBack(const void* code)
{
    CodeBlock* const block = m_blocks + (static_cast<const uint8_t*>(code) - m_code) / kUnit;
    block->used = false;
    m_firstFree = std::min(m_firstFree, block);
}

constinit WordLock gArenaLock;
std::array<Arena, 256> gArenas;  // as many as there are addresses for; never freed
uint32_t gArenaCount;

void* NewPages(size_t size)
{
    void* const pages = mmap(nullptr, size, kRunnable, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    return pages == MAP_FAILED ? nullptr : pages;
}

bool AddFirstArena()
{
    constexpr uint32_t kUnits = ARENA_SIZE / kUnit;
    static CodeBlock blocks[kUnits];
    if (mprotect(gCodeArena, ARENA_SIZE, kRunnable) != 0)
        return false;
    gArenas[gArenaCount++] = Arena(gCodeArena, blocks, kUnits);
    return true;
}

struct ArenaUnwinding {
    UnwindTable table;
    RegisteredFrames registered;
};

// Adds an arena. The records of its blocks and its unwind table lie behind the code.
bool AddArena(uint32_t units)
{
    units = std::max<uint32_t>(units, ARENA_SIZE / kUnit);
    const size_t size = size_t(units) * kUnit;
    auto* const code = gArenaCount < gArenas.size() ? static_cast<uint8_t*>(NewPages(size + units * sizeof(CodeBlock) + sizeof(ArenaUnwinding))) : nullptr;
    if (!code)
        return false;
    auto* const blocks = reinterpret_cast<CodeBlock*>(code + size);
    auto* const unwinding = new (blocks + units) ArenaUnwinding{{.start = uint32_t(uintptr_t(code)), .size = uint32_t(size)}, {}};
    __register_frame_info(&unwinding->table, &unwinding->registered);
    gArenas[gArenaCount++] = Arena(code, blocks, units);
    return true;
}

}  // namespace

void* CodeMemoryNew(uint32_t size)
{
    constexpr uint32_t kMost = 1 << 30;
    if (size > kMost)
        return nullptr;
    const uint32_t units = std::max((size + kUnit - 1) / kUnit, 1u);
    std::lock_guard lock(gArenaLock);
    if (!gArenaCount && !AddFirstArena())
        return nullptr;
    for (uint32_t i = 0; i < gArenaCount; i++)
        if (void* const code = gArenas[i].Take(units))
            return code;
    return AddArena(units) ? gArenas[gArenaCount - 1].Take(units) : nullptr;
}

bool IsCodeMemory(const void* address)
{
    return std::any_of(gArenas.begin(), gArenas.begin() + gArenaCount, [=](const Arena& arena) { return arena.Holds(address); });
}

void CodeMemoryDispose(OrNull<void*> code)
{
    if (!code)
        return;
    std::lock_guard lock(gArenaLock);
    std::ranges::find_if(gArenas, [=](const Arena& arena) { return arena.Holds(code); })->GiveBack(code);
}

// Allocates below the program's text, which begins at 1 MB.
void* LowCodeMemoryNew(uint32_t size)
{
    constexpr uintptr_t kStart = 0x20000, kEnd = 0xE0000, kLow = 0x2000000;
    static uint8_t* next = nullptr;
    static uint32_t left = 0;
    std::lock_guard lock(gArenaLock);
    if (!next) {
        void* const pages = mmap(reinterpret_cast<void*>(kStart), kEnd - kStart, kRunnable, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (pages == MAP_FAILED)
            return nullptr;
        next = static_cast<uint8_t*>(pages);
        left = uintptr_t(pages) < kLow ? kEnd - kStart : 0;
    }
    size = (size + kUnit - 1) & ~(kUnit - 1);
    if (size > left)
        return nullptr;
    left -= size;
    return std::exchange(next, next + size);
}
