// Program units that run in the whole engine; the test is its main loop.
#include "app/AppInfo.h"
#include "app/MainEvents.h"
#include "app/MainLoop.h"
#include "app/StartedEngine.h"
#include "context/ContextApi.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOTransfer.h"
#include "support/DebugLines.h"
#include "support/UnitFiles.h"

namespace {

// Loads compiled units from files, writes their panel terminals, runs them and reads back what
// they computed. SetUp brings up the engine, the event procedure and then the start sequence, and
// TearDown stops that sequence before the engine under it goes. ContextRunKQ just starts a run, so
// a test turns the main loop with RunUntil until the active flag is gone, and reads the outputs
// after that.
class RunUnitTest : public StartedEngine {
protected:
    void SetUp() override
    {
        SetAppFileName("/c/fq-rt/engine.out");
        StartedEngine::SetUp();
        WSetEventProc(wAPPWIND, JQMainEventProc);
        // A fatal failure here skips the test's body but not TearDown, so Stop also meets a
        // sequence that came up in part.
        ASSERT_EQ(m_app.Start(), kNoErr) << m_app.FailedStep() << testing::PrintToString(m_lines.Take());
    }
    void TearDown() override
    {
        m_app.Stop();
        StartedEngine::TearDown();
    }

    Gexon* Load(const char* name)
    {
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitFile(name, GetMyComputerJQContext(), &err);
        EXPECT_EQ(err, kNoErr) << testing::PrintToString(m_lines.Take());
        // An exception, because gtest's fatal assertions work only in functions that return void,
        // and callers use the unit at once.
        if (!unit)
            throw std::runtime_error(std::string("no unit ") + name);
        return unit;
    }

    // Runs the main loop until it is so.
    template <class Condition> static void RunUntil(Condition condition)
    {
        while (!condition()) {
            RunIdleStep(true);
            (void)GetOSEventProcessor()->HandleEvent(true, nullptr);
        }
    }
    static bool IsActive(const Gexon* unit) { return unit->m_execution.GetKQExecState() & kKQActive; }
    static void RunToEnd(Gexon* unit)
    {
        // A fatal failure leaves just this function; the test that called it goes on to its reads.
        ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
    }

    template <class T> static void Set(Gexon* unit, int32_t terminal, T value)
    {
        // What goes across is an address, so T has to match the terminal's data: an int32_t for a
        // 32-bit number, a handle for a text.
        EXPECT_EQ(WriteDCOTransferData(unit->m_execution.dataBlock->Header(), terminal, &value, kTransferPanel, nullptr, nullptr, 0), kNoErr);
    }
    template <class T> static T Get(Gexon* unit, int32_t terminal)
    {
        // Cleared first, so that a read which writes nothing gives back zero and not stray bytes.
        T value{};
        EXPECT_EQ(ReadDCOTransferData(unit->m_execution.dataBlock->Header(), terminal, &value, kTransferAlways, nullptr, nullptr), kNoErr);
        return value;
    }

    DebugLines m_lines;

private:
    StartSequence m_app{AppSteps()};
};

enum SumTerminal : int32_t { kLeft, kRight, kTotal, kCount };

}  // namespace

TEST_F(RunUnitTest, TurnsInputsIntoOutputsAndIsIdleAgain)
{
    Gexon* const unit = Load("sum.kq");
    int32_t runs = 0;
    for (const int32_t left : {40, -2, 7}) {
        // The right input is never set and holds 2 from the file, so 40 gives 42 and -2 gives 0.
        Set(unit, kLeft, left);
        ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr) << testing::PrintToString(m_lines.Take());
        // The first run still counts as active, so a second start is refused. It must not disturb
        // the first: the count below rises by one, not two.
        EXPECT_EQ(ContextRunKQ(unit, 0, 0, 0), kKQWrongStateErr);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_EQ(Get<int32_t>(unit, kTotal), left + 2);
        EXPECT_EQ(Get<int32_t>(unit, kCount), ++runs);
        EXPECT_EQ(unit->m_execution.GetKQExecState(), uint32_t(kKQIdle));
    }
    RemoveUnit(unit);
}

enum TwiceTerminal : int32_t { kFirst, kSecond, kThird, kTwiceTotal, kCalls };

TEST_F(RunUnitTest, CallsAnotherUnit)
{
    Gexon* const callee = Load("sum.kq");
    Gexon* const unit = Load("sumtwice.kq");
    // Each run calls sum.kq twice, and its count lasts from run to run: 2, 4, 6. The same number
    // serves as the third summand, so the first total is 1000 + 200 + 2 = 1202.
    for (int32_t calls = 2; calls <= 6; calls += 2) {
        Set(unit, kFirst, 1000);
        Set(unit, kSecond, 200);
        Set(unit, kThird, calls);
        RunToEnd(unit);
        EXPECT_EQ(Get<int32_t>(unit, kTwiceTotal), 1200 + calls);
        EXPECT_EQ(Get<int32_t>(unit, kCalls), calls);
    }
    EXPECT_EQ(callee->m_execution.GetKQExecState(), uint32_t(kKQIdle));
    RemoveUnit(unit);
}

TEST_F(RunUnitTest, IsBadWithoutWhatItCalls)
{
    Gexon* unit = Load("sumtwice.kq");
    // Loading succeeds although sum.kq isn't in memory; what is missing shows when the unit is to
    // run.
    EXPECT_EQ(ContextRunKQ(unit, 0, 0, 0), kKQBadErr);
    RemoveUnit(unit);
    Gexon* const callee = Load("sum.kq");
    unit = Load("sumtwice.kq");
    EXPECT_FALSE(unit->IsBad());
    // Takes the callee from under a good caller, which has to turn bad without being loaded again.
    RemoveUnit(callee);
    EXPECT_EQ(ContextRunKQ(unit, 0, 0, 0), kKQBadErr);
    RemoveUnit(unit);
}

enum TalliesTerminal : int32_t { kRounds, kOften, kSeldom, kPooled };

TEST_F(RunUnitTest, GivesEachPlaceThatCallsAReentrantUnitAnInstance)
{
    Load("tally.kq");
    Load("pooltally.kq");
    Gexon* const unit = Load("tallies.kq");
    for (int32_t run = 1; run <= 3; run++) {
        Set(unit, kRounds, 5);
        RunToEnd(unit);
        // Five rounds add 10 to one count and 1 to the other, so after three runs they stand at 30
        // and 3. If both places shared an instance, each count would contain the other's calls.
        EXPECT_EQ(Get<int32_t>(unit, kOften), 10 * run);
        EXPECT_EQ(Get<int32_t>(unit, kSeldom), run);
        EXPECT_GT(Get<int32_t>(unit, kPooled), 0);
    }
    RemoveUnit(unit);
}
