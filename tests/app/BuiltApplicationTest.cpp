// The application that the engine starts by its settings, in the test's process.
#include "app/RunningEngine.h"
#include "app/start/EndOfLaunch.h"
#include "context/ContextHelpers.h"

class BuiltApplicationTest : public RunningEngine {
protected:
    BuiltApplicationTest() : RunningEngine("RTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/sum.kq\n") {}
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
