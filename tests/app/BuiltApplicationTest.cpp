// The application that the engine starts by its settings, in the test's process.
#include "app/RunningEngine.h"
#include "app/start/EndOfLaunch.h"
#include "context/ContextHelpers.h"
#include "diagnostics/LoadTracer.h"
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
    EndOfLaunch();
    gLoadTracer.Stop();  // which writes what is left
    std::ifstream file(std::filesystem::path(RootFolder()) / "c/tmp/LoadTrace.txt");
    const std::string trace(std::istreambuf_iterator<char>(file), {});
    EXPECT_NE(trace.find("sum.kq\tPhase:\tDone Load\t"), std::string::npos) << trace;
}
