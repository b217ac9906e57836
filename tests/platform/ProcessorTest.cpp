#include "platform/Processor.h"
#include "platform/Modules.h"
#include <gtest/gtest.h>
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
