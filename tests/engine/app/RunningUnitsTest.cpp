#include "app/start/RunningUnits.h"
#include "context/ContextApi.h"
#include "engine/support/RunningEngine.h"

class RunningUnitsTest : public RunningEngine {};

TEST_F(RunningUnitsTest, AreNamedWithTheClumpsThatWait)
{
    Gexon *const naps = Load("naps.kq"), *const idle = Load("sum.kq");
    ASSERT_EQ(ContextRunKQ(naps, 0, false, 0), kNoErr);
    std::string lines;
    RunForAWhileUntil([&] {
        TellWhichUnitsRun();
        lines = Lines();
        return lines.find("naps.kq still runs: its clump 1 waits") != lines.npos;
    });
    EXPECT_NE(lines.find("naps.kq still runs: its clump 1 waits"), lines.npos) << lines;
    EXPECT_EQ(lines.find("sum.kq"), lines.npos) << lines;
    EXPECT_EQ(ContextDoResetKQ(naps), kNoErr);
    RunForAWhileUntil([=] { return !IsActive(naps); });
    RemoveUnit(naps);
    RemoveUnit(idle);
}
