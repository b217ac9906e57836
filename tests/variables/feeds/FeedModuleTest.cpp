#include "variables/feeds/FeedModule.h"
#include <gtest/gtest.h>

template <uint32_t kVersion, int32_t kResult> static int32_t Tell(int32_t kind, uint32_t* info)
{
    EXPECT_EQ(kind, 2);
    info[0] = kVersion;
    return kResult;
}
static int32_t TellNothing(int32_t, uint32_t*) { return -1; }

// In some modules the function returns nothing, so the engine gets any number as its result.
TEST(FeedModule, IsNewByItsVersionAlone)
{
    const struct { int32_t (*getModuleInfo)(int32_t, uint32_t*); bool isNew; } cases[] = {
        {Tell<420, 0>, true}, {Tell<420, 1>, true}, {Tell<420, -1>, true}, {Tell<419, 0>, false}, {TellNothing, false}, {nullptr, false}};
    for (const auto& c : cases) {
        FeedModule module{};
        module.getModuleInfo = c.getModuleInfo;
        EXPECT_EQ(IsNewFeedModule(module), c.isNew) << &c - cases;
    }
}
