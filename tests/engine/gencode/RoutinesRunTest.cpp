// Programs that call many of the engine's routines, as compiled code does, and tell which of their steps went wrong.
#include "core/memory/AutoDeletor.h"
#include "engine/support/RunningEngine.h"
#include "external/Installed.h"
#include "support/LeakCheck.h"
#include "text/strings/StringUtils.h"

namespace {

class RoutinesRun : public RunningEngine, public testing::WithParamInterface<const char*> {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        InstallTexts();
        InstallFifos();
    }
    void RunWithoutProblems(Gexon* unit)
    {
        RunToEnd(unit);
        const AutoDSHandle<LStrHandle> problems(Get<LStrHandle>(unit, 0));
        ASSERT_EQ(StdStringFromLStr(problems.Get(), true), "") << Lines();
        m_lines.Take();
    }
};

}  // namespace

TEST_P(RoutinesRun, DoAsTheyShouldAndGiveAllBack)
{
    Gexon* const unit = Load(GetParam());
    for (int run = 0; run < 5 && !HasFatalFailure(); run++)
        RunWithoutProblems(unit);
    const uint32_t handles = HandlesInUse();
    for (int run = 0; run < 20 && !HasFatalFailure(); run++)
        RunWithoutProblems(unit);
    EXPECT_LE(HandlesInUse(), handles + 5) << "each run leaves something";
    RemoveUnit(unit);
}

INSTANTIATE_TEST_SUITE_P(Subjects, RoutinesRun, testing::Values("arrays.kq", "matrices.kq", "values.kq", "texts.kq", "folders.kq", "fifos.kq",
                                                                "asksaround.kq", "tarries.kq"), [](const auto& info) {
    const std::string file = info.param;
    return file.substr(0, file.find('.'));
});

TEST_F(RoutinesRun, AreLeftWhenAProgramIsStoppedThatWaitsInThem)
{
    enum { kLongest = 1, kWaiting, kWaits = 5 };
    Gexon* const unit = Load("tarries.kq");
    uint32_t handles = 0;
    for (int round = 0; round < 10; round++) {
        for (int32_t wait = 1; wait <= kWaits; wait++) {
            SCOPED_TRACE(wait);
            Set(unit, kLongest, wait);
            Set(unit, kWaiting, 0);
            ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
            RunUntil([=] { return Get(unit, kWaiting) == wait; });
            EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
            RunUntil([=] { return !IsActive(unit); });
        }
        handles = round < 3 ? HandlesInUse() : handles;
    }
    EXPECT_LE(HandlesInUse(), handles + 5) << "each stop leaves something";
    Set(unit, kLongest, 0);
    RunWithoutProblems(unit);
    RemoveUnit(unit);
}
