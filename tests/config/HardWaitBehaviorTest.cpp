#include "config/HardWaitBehavior.h"
#include "ConfigServices.h"

namespace {

struct HardWaitCase { const char *prefs; int32_t veryHigh, timeCritical; };

// Settings that the file doesn't set keep their values across starts, so each case runs in its own process.
class HardWaitBehavior : public ConfigServices, public testing::WithParamInterface<HardWaitCase> {};

TEST_P(HardWaitBehavior, ReadsItsSettings)
{
    PutPrefs(GetParam().prefs);
    EXPECT_EQ(HardWaitBehaviorService()->Init(), kNoErr);
    EXPECT_EQ(GetHardWaitVeryHigh(), GetParam().veryHigh);
    EXPECT_EQ(GetHardWaitTimeCritical(), GetParam().timeCritical);
}

INSTANTIATE_TEST_SUITE_P(All, HardWaitBehavior, testing::Values(
    HardWaitCase{"", 0, 1},
    HardWaitCase{"[jqrt]\nHardWaitVeryHigh=True\nHardWaitTimeCritical=False\n", 1, 1},
    HardWaitCase{"[jqrt]\nHardWaitTimeCritical=False\n", 0, 0},
    HardWaitCase{"[jqrt]\nHardWaitTimeCritical=0\n", 0, 1}));

}  // namespace
