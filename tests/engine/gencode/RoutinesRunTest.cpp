// Programs call many of the engine's routines, as compiled code does, and report which of their steps went wrong.
#include "core/memory/AutoDeletor.h"
#include "engine/support/RunningEngine.h"
#include "external/Installed.h"
#include "support/LeakCheck.h"
#include "text/strings/StringUtils.h"
#include <vector>

namespace {

// Runs programs in a live engine and reads variable 0 of each one afterwards, where an empty text
// means that no step went wrong. The tests share one cycle: load a unit, start it, drive the main
// loop until it is idle, check its text, remove it. They differ in what they stress: repetition
// under a leak check, varied seeds, stops in the middle of a wait, and many programs active
// together. The helpers assert fatally, which leaves only the helper, so loops that must end early
// ask HasFatalFailure themselves.
class RoutinesRun : public RunningEngine, public testing::WithParamInterface<const char*> {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        InstallTexts();
        InstallFifos();
        for (const char* const module : {"vantrel.out", "fq_nwstreams.out", "sessions.out"})
            InstallModule(module);
        for (const char* const unit : {"tally.kq", "returns.kq", "returnspool.kq", "returnsclones.kq", "returnssub.kq"})
            Place(unit);
    }
    // A program that releases the last reference to itself would be closed at the end of its run.
    Gexon* LoadToStay(const char* program)
    {
        Gexon* const unit = Load(program);
        unit->SetPurgeability(false);
        return unit;
    }
    // Counterpart of LoadToStay: it makes the unit purgeable again before removal. Units that came
    // straight from Load go to RemoveUnit directly.
    static void Remove(Gexon* unit)
    {
        unit->SetPurgeability(true);
        RemoveUnit(unit);
    }
    void RunWithoutProblems(Gexon* unit)
    {
        RunToEnd(unit);
        ExpectNoProblems(unit);
    }
    void ExpectNoProblems(Gexon* unit)
    {
        const AutoDSHandle<LStrHandle> problems(Get<LStrHandle>(unit, 0));
        ASSERT_EQ(StdStringFromLStr(problems.Get(), true), "") << Lines();
        m_lines.Take();
    }
};

}  // namespace

TEST_P(RoutinesRun, DoAsTheyShouldAndGiveAllBack)
{
    Gexon* const unit = LoadToStay(GetParam());
    const auto run = [&](int times) {
        while (times-- > 0 && !HasFatalFailure())
            RunWithoutProblems(unit);
    };
    run(20);  // what remains after the first runs is used again by the others
    {
        // The inner block ends the check's lifetime before the unit is removed, so it covers the
        // 100 runs alone.
        const LeakCheck check(5);
        run(100);
    }
    Remove(unit);
}

static constexpr const char* kPrograms[] = {"arrays.kq",     "matrices.kq", "alters.kq",    "texts.kq",    "folders.kq", "fifos.kq", "reckons.kq",
                                            "asksaround.kq", "signals.kq",  "referrals.kq", "sessions.kq", "blanks.kq",  "lays.kq",  "tarries.kq",
                                            "wraps.kq",      "tends.kq",    "enrols.kq",    "ferries.kq",  "fetches.kq",
                                            "reenters.kq"};
INSTANTIATE_TEST_SUITE_P(Subjects, RoutinesRun, testing::ValuesIn(kPrograms), [](const auto& info) {
    const std::string file = info.param;
    // Test names may hold only letters, digits and underscores, so "arrays.kq" becomes "arrays".
    return file.substr(0, file.find('.'));
});

TEST_F(RoutinesRun, DoAsModelsOfThemWhateverComes)
{
    enum { kSeed = 1 };
    for (const char* program : {"juggles.kq", "shuffles.kq"}) {
        Gexon* const unit = Load(program);
        for (uint32_t seed = 1; seed <= 10 && !HasFatalFailure(); seed++) {
            SCOPED_TRACE(seed);
            Set(unit, kSeed, seed);
            RunWithoutProblems(unit);
        }
        RemoveUnit(unit);
    }
}

TEST_F(RoutinesRun, AreLeftWhenAProgramIsStoppedThatWaitsInThem)
{
    // The first two are indexes of the program's variables, 1 and 2; kWaits is how many different
    // waits are tried.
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
        // Rounds 0 to 2 move the baseline, and from round 3 on it stays. The seven later rounds
        // stop the program 35 times, so even one handle lost per stop would exceed the margin of
        // 5.
        handles = round < 3 ? HandlesInUse() : handles;
    }
    EXPECT_LE(HandlesInUse(), handles + 5) << "stopping a program leaves handles behind";
    Set(unit, kLongest, 0);
    // After 50 stopped runs the same unit must still get through a whole run.
    RunWithoutProblems(unit);
    RemoveUnit(unit);
}

TEST_F(RoutinesRun, ServeAllProgramsAtOnce)
{
    std::vector<Gexon*> units;
    for (const char* program : kPrograms)
        units.push_back(LoadToStay(program));
    for (int round = 0; round < 20 && !HasFatalFailure(); round++) {
        // All are started before the first is awaited, so that their runs can overlap.
        for (Gexon* const unit : units)
            ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        for (Gexon* const unit : units) {
            RunUntil([=] { return !IsActive(unit); });
            // A failure here doesn't leave the loop: the remaining units are still awaited and
            // checked, and then no further round starts.
            ExpectNoProblems(unit);
        }
    }
    for (Gexon* const unit : units)
        Remove(unit);
}
