// Variants with their types in the forms of diagrams and of old data. The engine's start connects the parts that convert them.
#include "engine/support/StartedEngine.h"
#include "app/start/TypeDescStart.h"
#include "core/memory/MemoryManager.h"
#include "data/variants/VariantPrimitives.h"
#include "types/core/variants/JqVariantInterface.h"

namespace {
struct FlatVariants : StartedEngine {
    void SetUp() override
    {
        StartedEngine::SetUp();
        ASSERT_EQ(InitTypeDesc(), kNoErr);
        ASSERT_EQ(JqVariantAllocateIfNeeded(&variant), kNoErr);
        ASSERT_EQ(JqVariantSetDBL(variant, 2.5), kNoErr);
    }
    void TearDown() override
    {
        EXPECT_EQ(JqVariantCompare(variant, read), 0);
        (void)JqVariantDestroy(variant);
        (void)JqVariantDestroy(read);
        DSDisposeHandle(reinterpret_cast<UHandle>(flat));
        EXPECT_EQ(UninitTypeDesc(), kNoErr);
        StartedEngine::TearDown();
    }
    JqVariant* variant = nullptr;
    JqVariant* read = nullptr;
    LStrHandle flat = nullptr;
};
}  // namespace

TEST_F(FlatVariants, ComeBackByTheTypeOfADiagram)
{
    UHandle type = nullptr;
    ASSERT_EQ(ConvertJqVariantToFlatGData(variant, &flat, &type), kNoErr);
    EXPECT_EQ(ConvertFlatGDataToJqVariant(flat, type, &read, nullptr), kNoErr);
    DSDisposeHandle(type);
}

TEST_F(FlatVariants, ComeBackFromOldData)
{
    constexpr uint32_t kOldVersion = 0x08002000;
    ASSERT_EQ(JqVariantFlattenExp(variant, &flat, kOldVersion), kNoErr);
    EXPECT_EQ(JqVariantUnFlattenExp(&read, (*flat)->str, uint32_t((*flat)->cnt), kOldVersion, 0), kNoErr);
}
