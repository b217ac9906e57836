#include "platform/Processor.h"
#include "platform/Modules.h"
#include <algorithm>
#include <gtest/gtest.h>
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

TEST(Processor, CodeMemoryIsNearTheEngineAndUsedAgain)
{
    constexpr uint32_t kReach = 32 << 20, kBlock = 1 << 20;
    std::vector<uint8_t*> blocks;
    while (auto* block = static_cast<uint8_t*>(CodeMemoryNew(kBlock))) {
        EXPECT_EQ(uintptr_t(block) % 32, 0u);
        EXPECT_EQ(block[0] | block[kBlock - 1], 0);
        block[0] = block[kBlock - 1] = 0xFF;
        blocks.push_back(block);
    }
    ASSERT_GE(blocks.size(), 15u);
    MODULE_ID engine;
    MODULE_INFO info;
    moduleIdListGet(&engine, 1);
    moduleInfoGet(engine, &info);
    EXPECT_LT(uintptr_t(blocks.back()) + kBlock - uintptr_t(info.textAddress), kReach);

    EXPECT_EQ(CodeMemoryNew(kBlock), nullptr);
    EXPECT_EQ(CodeMemoryNew(UINT32_MAX), nullptr);
    for (uint8_t* block : blocks)
        CodeMemoryDispose(block);
    void* all = CodeMemoryNew(15 * kBlock);  // needs the free ones joined
    EXPECT_NE(all, nullptr);
    CodeMemoryDispose(all);
    CodeMemoryDispose(nullptr);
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
