// Programs whose waits, calls and values are written as beginners write them. They look right to their authors, and have to work.
#include "core/Temporarily.h"
#include "core/memory/AutoDeletor.h"
#include "engine/support/LateWake.h"
#include "engine/support/RunningEngine.h"
#include "exec/systems/ESystem.h"
#include "platform/Clock.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"

class CarelessPrograms : public RunningEngine {
protected:
    using RunningEngine::RunningEngine;

    static std::string TextAt(Gexon* unit, int32_t terminal)
    {
        const AutoDSHandle<LStrHandle> text(Get<LStrHandle>(unit, terminal));
        return {reinterpret_cast<const char*>(LHStrBuf(text.Get())), size_t(LHStrLen(text.Get()))};
    }

    static std::string Shown()
    {
        const LStrHandle shown = gDPrintfMirror->GetText();
        return {reinterpret_cast<const char*>(LHStrBuf(shown)), size_t(LHStrLen(shown))};
    }

    const TimeLimit m_limit;
};

TEST_F(CarelessPrograms, WaitAsTheyMean)
{
    Gexon* const unit = Load("hastens.kq");
    for (int32_t run = 0; run < 4; run++) {
        RunToEnd(unit);
        EXPECT_EQ(TextAt(unit, 0), "") << run;
    }
}

TEST_F(CarelessPrograms, KeepTheirValuesAndColumns)
{
    Load("parrots.kq");
    Load("plucks.kq");
    Load("limits.kq");
    const Temporarily showing(&gDebugging, 1);
    for (const char* const name : {"tabulates.kq", "copiers.kq", "bestows.kq"}) {
        Gexon* const unit = Load(name);
        for (int32_t run = 0; run < 2; run++) {
            RunToEnd(unit);
            EXPECT_EQ(TextAt(unit, 0), "") << name << run;
        }
    }
    const std::string lines = Shown();
    EXPECT_NE(lines.find("Dequeue did nothing: the queue \"levels\" was never made, or is gone"), lines.npos) << lines;
    EXPECT_NE(lines.find("Enqueue did nothing: the queue \"never\" was never made, or is gone"), lines.npos) << lines;
}

TEST_F(CarelessPrograms, GiveAwayRecordsFromTwoClumps)
{
    enum { kFirst, kSecond, kLost };
    Gexon* const unit = Load("clashes.kq");
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kLost), 0);
}

// The test sets the next title whenever the program has read one.
TEST_F(CarelessPrograms, MakeTextsWhileTheyReadThoseOfThePanel)
{
    enum { kTitle, kTurn, kProblems, kRow, kMark };
    Gexon* const unit = Load("muses.kq");
    for (int32_t run = 0; run < 3; run++) {
        int32_t turn = Get(unit, kTurn);
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([&] {
            if (Get(unit, kTurn) != turn) {
                turn = Get(unit, kTurn);
                const AutoDSHandle<LStrHandle> title(NewLStrFromStdString("the title" + std::string(1, char('a' + turn % 26))));
                Set(unit, kMark, title.Get());
                Set(unit, kTitle, title.Get());
            }
            return !IsActive(unit);
        });
        EXPECT_EQ(TextAt(unit, kProblems), "") << run;
    }
}

TEST_F(CarelessPrograms, BeginEachRunWithoutResultsOfTheLastOne)
{
    enum { kStale, kBegun };
    Load("sum.kq");
    Gexon* const unit = Load("relives.kq");
    for (int32_t run = 1; run <= 2; run++) {
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return Get(unit, kBegun) == run; });
        EXPECT_FALSE(Get<bool>(unit, kStale)) << run;
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
    }
}

TEST_F(CarelessPrograms, TellErrorsOfTheNetworkFromThoseOfUnits)
{
    Load("sum.kq");
    Gexon* const unit = Load("tellsapart.kq");
    for (int32_t run = 0; run < 2; run++) {
        RunToEnd(unit);
        EXPECT_EQ(TextAt(unit, 0), "") << run;
    }
}

TEST_F(CarelessPrograms, GetNothingFromRunsThatSetNothing)
{
    enum { kSets, kNumber };
    Gexon *const called = Load("forgets.kq"), *const unit = Load("reminds.kq");
    for (int32_t run = 0; run < 2; run++) {
        RunToEnd(unit);
        EXPECT_EQ(TextAt(unit, 0), "") << run;
        EXPECT_EQ(Get<double>(called, kNumber), 2.5);  // panels go on showing what was set last
    }
}

// A stopped program can use files and queues, but call no other unit. Each clump says so once, however often it tries.
TEST_F(CarelessPrograms, SaveTheirWorkWhenTheyAreStopped)
{
    enum { kProblems, kReady };
    Place("sum.kq");
    for (const char* const name : {"sum.kq", "sumsub.kq", "endless.kq", "outstays.kq"})
        Load(name);
    const Temporarily showing(&gDebugging, 1);
    for (int32_t run = 0; run < 5; run++) {
        Gexon* const unit = Load("bequeaths.kq");
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return Get<uint8_t>(unit, kReady); });
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_EQ(TextAt(unit, kProblems), "") << run;
        const std::string shown = Shown(), said = "A call did nothing";
        int32_t times = 0;
        for (size_t place = 0; (place = shown.find(said, place)) != shown.npos; place++)
            times++;
        EXPECT_EQ(times, 2 * (run + 1)) << shown;  // by the clump that asks whether it has been stopped, and by one that doesn't
        EXPECT_NE(shown.find("Start_Pour() did nothing: Pour can't start itself"), shown.npos) << shown;
        RemoveUnit(unit);
    }
}

// The clock moves on for the longest of their pauses.
TEST_F(CarelessPrograms, HaveTimeForTheirLastSteps)
{
    enum { kProblems, kReady, kStep };
    Gexon* const unit = Load("unwinds.kq");
    for (int32_t run = 0; run < 2; run++) {
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return Get<bool>(unit, kReady); });
        Set(unit, kReady, false);
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        int32_t steps = 0;
        RunUntil([&] {
            if (Get(unit, kStep) > steps) {
                steps++;
                (void)ContextDoResetKQ(unit);  // somebody stops it again, which changes nothing
                AdvanceClock(10'000);
            }
            return !IsActive(unit);
        });
        EXPECT_EQ(Get(unit, kStep), 3) << run;
        EXPECT_EQ(TextAt(unit, kProblems), "") << run;
    }
}

// All critical clumps have one thread.
class CriticalPrograms : public CarelessPrograms {
protected:
    CriticalPrograms() : CarelessPrograms("ParallelExecutions=-1\ntoken144=1\n") {}
};

// The clock moves on for the time that a clump has which never ends.
TEST_F(CriticalPrograms, WaitUntilTheyAreStoppedAndHoldUpNoOther)
{
    enum { kProblems, kReady };
    Gexon* const unit = Load("sojourns.kq");
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    RunUntil([=] { return Get<bool>(unit, kReady); });
    EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
    RunUntil([=] {
        AdvanceClock(1000);
        return !IsActive(unit);
    });
    EXPECT_EQ(TextAt(unit, kProblems), "");
}

TEST_F(CarelessPrograms, EndThoughTheirQueuesNeverRest)
{
    enum { kReady };
    Gexon* const unit = Load("elbows.kq");
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    RunUntil([=] { return Get<bool>(unit, kReady); });
    EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
    RunUntil([=] {
        AdvanceClock(200);  // a stopped clump waits longer for the next value
        return !IsActive(unit);
    });
}

TEST_F(CarelessPrograms, WaitForAQueueThoughAnotherOneWasFull)
{
    enum { kReady, kEarly };
    Gexon* const unit = Load("forks.kq");
    for (int32_t run = 0; run < 3; run++) {
        Set(unit, kReady, false);
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return Get<bool>(unit, kReady); });
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_EQ(Get(unit, kEarly), 0) << run;
    }
}

// In the first program two clumps take from the same queue and append to the same text. The second one's queue is nearly always full.
TEST_F(CarelessPrograms, LoseNothingInQueuesWhenTheyAreStopped)
{
    enum { kTaken, kLost };
    for (int32_t run = 0; run < 10; run++) {
        Gexon* const unit = Load(run % 2 ? "reaps.kq" : "funnels.kq");
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return Get(unit, kTaken) > 1000; });
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_EQ(Get(unit, kLost), 0) << run;
        RemoveUnit(unit);
    }
}

// The first clump starts the other one again while that computes, and ends the run before the other one has ended.
TEST_F(CarelessPrograms, EndWithTheirLastClump)
{
    enum { kSteps, kBegun, kDone };
    Gexon* const unit = Load("jostles.kq");
    for (int32_t run = 0; run < 5; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kBegun), 1) << run;
        EXPECT_EQ(Get(unit, kDone), Get(unit, kSteps)) << run;
    }
}

// The first clump ends the run while another one calls a unit, which has an instance for each call.
TEST_F(CarelessPrograms, EndOnlyAfterTheirCallsOfPools)
{
    enum { kPools, kPooled };
    Load("sprouts.kq");
    Load("dwells.kq");
    Gexon* const program = Load("departs.kq");
    Set(program, kPools, uint8_t(true));
    for (int32_t run = 0; run < 5; run++) {
        RunToEnd(program);
        EXPECT_EQ(Get(program, kPooled), 42);
    }
}

// The unit runs on another system, so each caller is queued when its call is over.
TEST_F(CarelessPrograms, EndOnlyWhenTheirCallsHaveReturned)
{
    enum { kPools, kPooled, kFirst };
    constexpr uint32_t kClumpOfFirst = 2;
    Load("sprouts.kq");
    Load("dwells.kq")->m_prefExecSystem = kUISystem;
    Gexon* const program = Load("departs.kq");
    const LateWake wake(program, kClumpOfFirst);
    RunToEnd(program);
    EXPECT_TRUE(wake.hasCome);
    EXPECT_GT(Get(program, kFirst), 0);
}

// The others wait for their turn, behind those of another program. Their priority decides how they wait.
TEST_F(CarelessPrograms, EndOnlyAfterTheirTurns)
{
    enum { kPools, kPooled, kFirst, kSecond };
    Load("sprouts.kq");
    Load("dwells.kq");
    Gexon* const programs[] = {Load("departs.kq"), Load("departs.kq", "again.kq")};
    int32_t callers = 0;
    for (const int16_t priority : {1, 0})
        for (int32_t run = 0; run < 5; run++) {
            for (Gexon* const program : programs) {
                program->m_priority = priority;
                program->m_execution.dataBlock->Header()->lookupPriority = uint8_t(priority);
                EXPECT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
            }
            RunUntil([&] { return std::ranges::none_of(programs, IsActive); });
            int32_t last = 0;
            for (Gexon* const program : programs)
                last = std::max({last, Get(program, kFirst), Get(program, kSecond)});
            EXPECT_EQ(last, callers += 4) << priority;
        }
}

// The test changes an input on the panel during the run. On a busy machine a run may end too early for that, and is repeated.
TEST_F(CarelessPrograms, ShareLinesInputsAndOutputs)
{
    enum { kRounds, kWord, kStatus, kSaid, kWrong };
    Load("squares.kq");
    Gexon* const unit = Load("quarrels.kq");
    int32_t turns = 0;
    for (LongWait wait; turns < 2 && wait.GoesOn();) {
        turns = 0;
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([&] {
            const AutoDSHandle<LStrHandle> text(NewLStrFromStdString(std::string(turns % 3 * 150, char('a' + turns % 26))));
            turns++;
            Set(unit, kWord, text.Get());
            return !IsActive(unit);
        });
        EXPECT_EQ(Get(unit, kWrong), 0);
    }
    EXPECT_GT(turns, 1);
}
