#include "diagnostics/MemoryFullInfo.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/Console.h"
#include "support/FailingMemory.h"
#include "support/TestApp.h"

static constexpr char kBuiltIn[] = "Error Message =Not enough memory to complete this operation.\n";

static std::string Show(int32_t text)
{
    return Console([text] { MMShowMemFullInfo(MemFullText(text)); });
}

TEST(MemFullInfo, ShowsTheFirstFailureOnce)
{
    ASSERT_EQ(MemFullInfoInit(), kNoErr);
    EXPECT_EQ(Show(0), "");
    gAllocRefuseProc = [](size_t size) { return size >= 1000; };
    EXPECT_EQ(DSNewPtr(1000), nullptr);
    EXPECT_EQ(DSNewHandle(2000), nullptr);
    gAllocRefuseProc = nullptr;
    uint32_t size = 0;
    EXPECT_EQ(MMGetMemFullInfo(&size), 1);
    EXPECT_EQ(size, 1000u);
    EXPECT_EQ(Show(0), kBuiltIn);
    EXPECT_EQ(Show(0), "");
    EXPECT_EQ(MMGetMemFullInfo(&size), 0);
    EXPECT_EQ(size, 0u);
    MemFullInfoUninit();
}

TEST(MemFullInfo, TakesTheApplicationsTexts)
{
    TestApp app;
    app.strings = {{78, "second"}, {82, "last"}};
    ASSERT_EQ(GetMemFullInfoStringsService()->Init(), kNoErr);
    static constexpr struct {
        int32_t text;
        const char* shown;
    } kCases[] = {{0, kBuiltIn}, {1, "Error Message =second\n"}, {5, "Error Message =last\n"}, {9, "Error Message =last\n"}};
    for (auto& c : kCases) {
        MMSetMemFullInfo(1);
        EXPECT_EQ(Show(c.text), c.shown) << c.text;
    }
    EXPECT_EQ(GetMemFullInfoStringsService()->Uninit(), kNoErr);
}
