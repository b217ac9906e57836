// Runs the application that the settings name, with the engine in the test's own process.
#include "engine/support/RunningEngine.h"
#include "engine/support/UnitArchive.h"
#include "app/interfaces/JQMainImports.h"
#include "app/start/EndOfLaunch.h"
#include "config/ConfigManager.h"
#include "context/ContextConfig.h"
#include "context/ContextHelpers.h"
#include "context/JQContext.h"
#include "diagnostics/LoadTracer.h"
#include "units/testset/TestSetCleanup.h"
#include <fstream>

class BuiltApplicationTest : public RunningEngine {
protected:
    BuiltApplicationTest() : RunningEngine("RTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/sum.kq\ndumpLoadLog=True\n") {}
    static bool IsThere() { return GetMyComputerJQContext()->InDark()->HasUnits(); }
};

TEST_F(BuiltApplicationTest, IsThereUntilItsUnitsHaveGone)
{
    Place("sum.kq");
    EXPECT_FALSE(IsThere());
    EndOfLaunch();
    ASSERT_TRUE(Find("/c/sum.kq")) << Lines();
    EXPECT_TRUE(IsThere());
    RunUntil([] { return !IsActive(Find("/c/sum.kq")); });
    RemoveUnit(Find("/c/sum.kq"));
    EXPECT_FALSE(IsThere());
}

TEST_F(BuiltApplicationTest, TellsHowLongItsUnitsTookToLoad)
{
    Place("sum.kq");
    ASSERT_EQ(gJQMainImports.launcher->LaunchStartupApp(false), kNoErr) << Lines();
    gLoadTracer.Stop();  // writes the rest of the trace
    std::ifstream file(std::filesystem::path(RootFolder()) / "c/tmp/LoadTrace.txt");
    const std::string trace(std::istreambuf_iterator<char>(file), {});
    EXPECT_NE(trace.find("sum.kq\tPhase:\tDone Load\t"), std::string::npos) << trace;
}

TEST_F(BuiltApplicationTest, WaitsForADebuggerIfAskedTo)
{
    Place("endless.kq");
    const PathRef path("/c/endless.kq", PathRef::kStringUnix);
    ASSERT_EQ(CfgWrite(kCfgPath, "RTTarget.ApplicationPath", &path), kNoErr);
    ContextConfig& config = GetMyComputerJQContext()->Config();
    config.debugServerEnabled = config.debugServerWaitOnLaunch = 1;
    ASSERT_EQ(gJQMainImports.launcher->LaunchStartupApp(false), kNoErr) << Lines();
    Gexon* const unit = Find("/c/endless.kq");
    ASSERT_TRUE(unit) << Lines();
    EXPECT_FALSE(IsActive(unit));
    PurgeTestSet_DEPRECATED(GetMyComputerJQContext());  // as happens when any other unit is closed
    ASSERT_EQ(Find("/c/endless.kq"), unit);
    RemoveUnit(unit);
}

TEST_F(BuiltApplicationTest, WaitsForADebuggerAlsoIfItIsToGoAfterItsRun)
{
    Place("sum.kq");
    constexpr int32_t kGoes = 1;
    ASSERT_EQ(CfgWrite(kCfgBool, "RTTarget.PurgeStartupAppWhenDone", &kGoes), kNoErr);
    ContextConfig& config = GetMyComputerJQContext()->Config();
    config.debugServerEnabled = config.debugServerWaitOnLaunch = 1;
    ASSERT_EQ(gJQMainImports.launcher->LaunchStartupApp(true), kNoErr) << Lines();
    PurgeTestSet_DEPRECATED(GetMyComputerJQContext());
    Gexon* const unit = Find("/c/sum.kq");
    ASSERT_TRUE(unit) << Lines();
    EXPECT_FALSE(IsActive(unit));
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    RunUntil([] { return !Find("/c/sum.kq"); });
}

// For example, remote debugging is switched off when the service locator doesn't answer.
TEST_F(BuiltApplicationTest, RunsWithoutADebuggerWhenNoneCanCome)
{
    Place("tally.kq");
    const PathRef path("/c/tally.kq", PathRef::kStringUnix);
    ASSERT_EQ(CfgWrite(kCfgPath, "RTTarget.ApplicationPath", &path), kNoErr);
    ContextConfig& config = GetMyComputerJQContext()->Config();
    for (const int32_t runsByDebugger : {0, 1}) {
        config.debugServerEnabled = config.debugServerWaitOnLaunch = 1;
        ASSERT_EQ(gJQMainImports.launcher->LaunchStartupApp(false), kNoErr) << Lines();
        EXPECT_NE(Lines().find("/c/tally.kq waits for a debugger"), std::string::npos);
        Gexon* const unit = Find("/c/tally.kq");
        for (int32_t i = 0; i < runsByDebugger; i++)
            RunToEnd(unit);
        config.debugServerEnabled = 0;
        RunForAWhileUntil([=] { return Get(unit, 0) == 1; });
        EXPECT_EQ(Get(unit, 0), 1);
        RunIdleStep(true);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_EQ(Get(unit, 0), 1) << "the program must run only once";
        RemoveUnit(unit);
    }
}

TEST_F(BuiltApplicationTest, SaysWhenNoneOfItsUnitsRuns)
{
    constexpr char kWhy[] = "/c/built.brx: no program runs, because none of its units is marked to run when opened";
    const PathRef path("/c/built.brx", PathRef::kStringUnix);
    ASSERT_EQ(CfgWrite(kCfgPath, "RTTarget.ApplicationPath", &path), kNoErr);
    Place("sum.kq");
    MarkToRunWhenOpened("/c/sum.kq");
    const std::string marked = RootFolder() + "/c", asBefore = UNIT_FILES;
    for (const std::string& folder : {marked, asBefore}) {
        PutUnitArchive("built.brx", {"sum.kq"}, folder, kAddTopLevel);
        ASSERT_EQ(gJQMainImports.launcher->LaunchStartupApp(false), kNoErr);
        EXPECT_EQ(Lines().find(kWhy) == std::string::npos, folder == marked);
        Gexon* const unit = Find("/c/built.brx/sum.kq");
        ASSERT_TRUE(unit);
        RunUntil([=] { return !IsActive(unit); });
        RemoveUnit(unit);
    }
}

// Only units that are marked to run when they are opened start. The others stay loaded for programs that open them.
TEST_F(BuiltApplicationTest, RunsThoseOfItsUnitsThatSaySo)
{
    Place("endless.kq");
    Place("counts.kq");
    MarkToRunWhenOpened("/c/endless.kq");
    PutUnitArchive("built.brx", {"endless.kq", "counts.kq"}, RootFolder() + "/c", kAddTopLevel);
    const PathRef path("/c/built.brx", PathRef::kStringUnix);
    ASSERT_EQ(CfgWrite(kCfgPath, "RTTarget.ApplicationPath", &path), kNoErr);
    ASSERT_EQ(gJQMainImports.launcher->LaunchStartupApp(false), kNoErr) << Lines();
    Gexon *const runs = Find("/c/built.brx/endless.kq"), *const waits = Find("/c/built.brx/counts.kq");
    ASSERT_TRUE(runs && waits) << Lines();
    EXPECT_TRUE(IsActive(runs));
    EXPECT_FALSE(IsActive(waits));
    PurgeTestSet_DEPRECATED(GetMyComputerJQContext());
    EXPECT_EQ(Find("/c/built.brx/counts.kq"), waits) << "the unit was removed although programs may still open it";
    (void)ContextResetKQ(runs->m_execution.dataBlock, 0);
    RunUntil([=] { return !IsActive(runs); });
    RemoveUnit(runs);
    RemoveUnit(waits);
}

TEST_F(BuiltApplicationTest, DoesNotPromiseThatTheEngineGoesOnWhenItHasAskedForTheEnd)
{
    Place("quits.kq");
    const PathRef path("/c/quits.kq", PathRef::kStringUnix);
    ASSERT_EQ(CfgWrite(kCfgPath, "RTTarget.ApplicationPath", &path), kNoErr);
    ASSERT_EQ(gJQMainImports.launcher->LaunchStartupApp(false), kNoErr) << Lines();
    Gexon* const unit = Find("/c/quits.kq");
    ASSERT_TRUE(unit);
    RunUntil([=] { return Get<uint8_t>(unit, 0) != 0; });
    EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
    std::string lines;
    RunForAWhileUntil([&] { return (lines += Lines()).find("quits.kq has ended.") != lines.npos && MainLoop_Default::Inst()->IsStopping(); });
    EXPECT_NE(lines.find("quits.kq has ended.\""), lines.npos) << lines;
    EXPECT_NE(lines.find("quits.kq ends the engine"), lines.npos) << lines;
    MainLoop_Default::Inst()->CancelStop();
    RunUntil([=] { return !IsActive(unit); });
    RemoveUnit(unit);
}
