#include "platform/Processor.h"
#include "platform/Modules.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <malloc.h>
#include <random>
#include <vector>

static int (*Assemble(uint32_t* code, int16_t result))()
{
    code[0] = 0x38600000 | uint16_t(result);  // li r3, result
    code[1] = 0x4E800020;                     // blr
    FlushCodeRange(code, 8);
    return reinterpret_cast<int (*)()>(code);
}

TEST(Processor, RunsCodeAsItWasLastWritten)
{
    auto* code = static_cast<uint32_t*>(CodeMemoryNew(8));
    ASSERT_NE(code, nullptr);
    for (int16_t result : {1, 2, -3})
        EXPECT_EQ(Assemble(code, result)(), result);
    CodeMemoryDispose(code);
}

TEST(Processor, CodeMemoryBeginsNearTheEngineAndIsUsedAgain)
{
    constexpr uint32_t kReach = 32 << 20, kBlock = 1 << 20;
    std::vector<uint8_t*> blocks;
    while (blocks.size() < 15) {
        auto* const block = static_cast<uint8_t*>(CodeMemoryNew(kBlock));
        ASSERT_NE(block, nullptr);
        EXPECT_EQ(uintptr_t(block) % 32, 0u);
        EXPECT_EQ(block[0] | block[kBlock - 1], 0);
        block[0] = block[kBlock - 1] = 0xFF;
        blocks.push_back(block);
    }
    MODULE_ID engine;
    MODULE_INFO info;
    moduleIdListGet(&engine, 1);
    moduleInfoGet(engine, &info);
    EXPECT_LT(uintptr_t(blocks.back()) + kBlock - uintptr_t(info.textAddress), kReach);

    EXPECT_EQ(CodeMemoryNew(UINT32_MAX), nullptr);
    for (uint8_t* block : blocks)
        CodeMemoryDispose(block);
    void* all = CodeMemoryNew(15 * kBlock);  // only fits if free blocks are joined
    EXPECT_EQ(all, blocks[0]);
    CodeMemoryDispose(all);
    CodeMemoryDispose(nullptr);
}

// Large programs have more code than fits near the engine. That code still runs, and exceptions of outside libraries pass through it.
TEST(Processor, CodeTakesWhatMemoryThereIs)
{
    constexpr uint32_t kBlock = 5 << 20, kBlocks = 20;
    const uint32_t callsR3[] = {0x9421FFF0, 0x7C0802A6, 0x90010014,  // stwu r1, -16(r1); mflr r0; stw r0, 20(r1)
                                0x7C6903A6, 0x4E800421,              // mtctr r3; bctrl
                                0x80010014, 0x7C0803A6, 0x38210010, 0x4E800020};  // and back
    std::vector<void*> blocks;
    for (uint32_t i = 0; i < kBlocks; i++) {
        blocks.push_back(CodeMemoryNew(kBlock));
        ASSERT_NE(blocks.back(), nullptr);
        std::ranges::copy(callsR3, static_cast<uint32_t*>(blocks.back()));
        FlushCodeRange(blocks.back(), sizeof callsR3);
        const auto call = reinterpret_cast<void (*)(void (*)())>(blocks.back());
        EXPECT_THROW(call([] { throw 5; }), int) << i;
    }
    std::ranges::for_each(blocks, CodeMemoryDispose);
    for (uint32_t i = 0; i < kBlocks; i++)  // the former arenas are used again
        EXPECT_EQ(std::ranges::count(blocks, blocks[i] = CodeMemoryNew(kBlock)), 1);
    std::ranges::for_each(blocks, CodeMemoryDispose);
}

// Memory for code must not be taken from the heap: the heap may be exhausted while there is still room for code.
TEST(Processor, NewRoomForCodeTakesNothingFromTheHeap)
{
    constexpr uint32_t kMoreThanThereIs = 17 << 20;
    size_t least = SIZE_MAX;
    for (int i = 0; i < 3; i++) {  // several times, as other threads may allocate memory in between
        const size_t before = mallinfo2().uordblks;
        ASSERT_NE(CodeMemoryNew(kMoreThanThereIs), nullptr);
        least = std::min(least, mallinfo2().uordblks - before);
    }
    EXPECT_EQ(least, 0u);
}

TEST(Processor, BlocksOfCodeLeaveEachOtherAlone)
{
    struct Block { uint8_t* code; uint32_t size; uint8_t fill; };
    std::vector<Block> blocks;
    std::minstd_rand random(7);
    for (int step = 0; step < 3000; step++) {
        if (!blocks.empty() && random() % 5 < 2) {
            std::swap(blocks[random() % blocks.size()], blocks.back());
            const Block block = blocks.back();
            blocks.pop_back();
            EXPECT_EQ(std::count(block.code, block.code + block.size, block.fill), block.size);
            CodeMemoryDispose(block.code);
            continue;
        }
        const uint32_t size = uint32_t(random() % 3000);
        auto* const code = static_cast<uint8_t*>(CodeMemoryNew(size));
        ASSERT_NE(code, nullptr);
        EXPECT_EQ(std::count(code, code + size, 0), size);
        blocks.push_back({code, size, uint8_t(step | 1)});
        std::fill_n(code, size, blocks.back().fill);
    }
    for (const Block& block : blocks)
        CodeMemoryDispose(block.code);
}
