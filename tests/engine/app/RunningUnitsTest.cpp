#include "app/AppState.h"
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

TEST_F(RunningUnitsTest, LeaveTheSystemIdleWhenTheLastOneEnds)
{
    Gexon *const naps = Load("naps.kq"), *const sum = Load("sum.kq");
    GetAppState()->SetSystemActive(1);
    ASSERT_EQ(ContextRunKQ(naps, 0, false, 0), kNoErr);
    ASSERT_EQ(ContextRunKQ(sum, 0, false, 0), kNoErr);
    RunForAWhileUntil([=] { return !IsActive(sum); });
    EXPECT_TRUE(IsActive(naps) && GetAppState()->SystemStateActive());
    EXPECT_EQ(ContextDoResetKQ(naps), kNoErr);
    RunForAWhileUntil([] { return !GetAppState()->SystemStateActive(); });
    EXPECT_FALSE(GetAppState()->SystemStateActive());
    RemoveUnit(naps);
    RemoveUnit(sum);
}
