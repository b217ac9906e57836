/*
 * Checks what TellWhichUnitsRun reports about running units, and when the system counts as idle.
 * The tests load units, run them on the engine and read the report with Lines. A report with a
 * colon behind "still runs" names a clump; without one, the code has ended but the main thread
 * hasn't recorded it. A unit is reset or has ended, and is seen to be inactive, before a test
 * removes it.
 */
#include "app/AppState.h"
#include "app/start/RunningUnits.h"
#include "context/ContextApi.h"
#include "core/threads/ThEvent.h"
#include "engine/support/RunningEngine.h"

class RunningUnitsTest : public RunningEngine {};

TEST_F(RunningUnitsTest, AreNamedWithTheClumpsThatPause)
{
    // sum.kq is loaded but not run, so the report must not name it.
    Gexon *const outstays = Load("outstays.kq"), *const idle = Load("sum.kq");
    ASSERT_EQ(ContextRunKQ(outstays, 0, false, 0), kNoErr);
    std::string lines;
    // The clump may not be at work yet at the first report, so a new one is taken until it is.
    RunForAWhileUntil([&] {
        TellWhichUnitsRun();
        lines = Lines();
        return lines.find("outstays.kq still runs: its clump 1 works") != lines.npos;
    });
    // Checked again, so that a wait without success fails here and shows the last report.
    EXPECT_NE(lines.find("outstays.kq still runs: its clump 1 works"), lines.npos) << lines;
    EXPECT_EQ(lines.find("sum.kq"), lines.npos) << lines;
    EXPECT_EQ(ContextDoResetKQ(outstays), kNoErr);
    RunForAWhileUntil([=] { return !IsActive(outstays); });
    RemoveUnit(outstays);
    RemoveUnit(idle);
}

// Its first clump waits, and one of the next two has called a unit that counts until it is stopped. That one is named, too.
TEST_F(RunningUnitsTest, AreNamedWithTheClumpThatComputesIfThereIsOne)
{
    Place("sum.kq");
    for (const char* const name : {"sum.kq", "sumsub.kq", "endless.kq", "outstays.kq"})
        Load(name);
    Gexon* const unit = Load("bequeaths.kq");
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    std::string lines;
    const auto isNamed = [&] {
        const size_t place = lines.find("bequeaths.kq still runs: its clump ");
        // The text searched for has 35 characters, so place + 35 is the clump's number. Behind the
        // digits 2 or 3, " works" has to follow at once: "2 works" passes, as both searches end at
        // place + 36. With "1 works" they end at 35 and 36, so the clump that waits doesn't pass.
        return place != lines.npos && lines.find(" works", place) == lines.find_first_not_of("23", place + 35) &&
            lines.find("endless.kq still runs: its clump 1 works") != lines.npos;
    };
    RunForAWhileUntil([&] {
        TellWhichUnitsRun();
        lines = Lines();
        return isNamed();
    });
    EXPECT_TRUE(isNamed()) << lines;
    EXPECT_EQ(lines.find("sum.kq"), lines.npos) << lines;
    EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
    RunForAWhileUntil([=] { return !IsActive(unit); });
}

// The main thread, on which this test runs, records the end of a run only when it handles events.
TEST_F(RunningUnitsTest, HaveNoReasonWhenTheirCodeHasJustEnded)
{
    Gexon* const unit = Load("sum.kq");
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    std::string lines;
    // Sleeps instead of handling events, because that would record the end and the state wanted
    // here would be gone. The limit is 1000 * 10 ms, about 10 seconds.
    for (int32_t tries = 0; tries < 1000 && (lines.empty() || lines.find("sum.kq still runs:") != lines.npos); tries++) {
        ThSleep(10);
        TellWhichUnitsRun();
        lines = Lines();
    }
    EXPECT_NE(lines.find("sum.kq still runs"), lines.npos) << lines;
    // The colon makes the difference: the unit is still listed, but no clump is named.
    EXPECT_EQ(lines.find("sum.kq still runs:"), lines.npos) << lines;
    RunForAWhileUntil([=] { return !IsActive(unit); });
    RemoveUnit(unit);
}

TEST_F(RunningUnitsTest, LeaveTheSystemIdleWhenTheLastOneEnds)
{
    Gexon *const naps = Load("naps.kq"), *const sum = Load("sum.kq");
    GetAppState()->SetSystemActive(1);
    ASSERT_EQ(ContextRunKQ(naps, 0, false, 0), kNoErr);
    ASSERT_EQ(ContextRunKQ(sum, 0, false, 0), kNoErr);
    RunForAWhileUntil([=] { return !IsActive(sum); });
    // One unit has ended, but the other still runs, so the system has to stay active.
    EXPECT_TRUE(IsActive(naps) && GetAppState()->SystemStateActive());
    EXPECT_EQ(ContextDoResetKQ(naps), kNoErr);
    RunForAWhileUntil([] { return !GetAppState()->SystemStateActive(); });
    EXPECT_FALSE(GetAppState()->SystemStateActive());
    RemoveUnit(naps);
    RemoveUnit(sum);
}
