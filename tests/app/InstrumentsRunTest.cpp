// Compiled units use instruments, which modules/visa32.c of the instruments' tests plays, in the whole engine.
#include "app/RunningEngine.h"
#include "external/Installed.h"
#include "instruments/visa/StandIn.h"
#include "instruments/visa/VisaOpening.h"

namespace {

enum TalkTerminal : int32_t { kResource, kRounds, kLate, kQuestion, kAnswers, kCounted, kFault };
enum HarkTerminal : int32_t { kHarkResource, kLimit, kReads, kStatus };

class InstrumentsRunTest : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        m_standIn.emplace();
    }
    void TearDown() override
    {
        // The engine goes down first, as units may hold sessions until then; only afterwards must
        // nothing be open.
        RunningEngine::TearDown();
        EXPECT_EQ(m_standIn->OpenObjects(), 0);
    }
    // What it reads without end.
    Gexon* Hark()
    {
        Gexon* const unit = Load("hark.kq");
        EXPECT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
        // The count leaves zero when the loop has gone round, so callers meet a unit at work and
        // not one just scheduled.
        RunUntil([=] { return Get(unit, kReads) > 0; });
        return unit;
    }

    std::optional<StandIn> m_standIn;
};

}  // namespace

TEST_F(InstrumentsRunTest, AClumpAsksWhileAnotherGoesOn)
{
    Gexon* const unit = Load("talk.kq");
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kFault), 0);
    EXPECT_EQ(Get(unit, kAnswers), 1);
    EXPECT_GT(Get(unit, kCounted), 1);
    // Measured after a first run, which has made what stays. A handle lost in each of the thousand
    // rounds would far exceed the five allowed.
    MemStatsRec before{}, after{};
    EXPECT_EQ(DSMemStats(&before), kNoErr);
    Set(unit, kRounds, 1000);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kFault), 0);
    EXPECT_EQ(Get(unit, kAnswers), 1000);
    EXPECT_EQ(DSMemStats(&after), kNoErr);
    EXPECT_LE(after.unlockedHandles, before.unlockedHandles + 5);
    EXPECT_EQ(m_standIn->OpenObjects(), 0);
    RemoveUnit(unit);
}

TEST_F(InstrumentsRunTest, AProgramIsStoppedAtAnyTimeAndRunsAgain)
{
    Gexon* const unit = Load("talk.kq");
    Set(unit, kRounds, 1000);
    // The stops fall at ten different depths: 0, 10 and 20 wait for no count, 19 asks for a count
    // of nine.
    for (int32_t stop = 0; stop < 30; stop++) {
        ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
        RunUntil([=] { return Get(unit, kCounted) >= stop % 10; });
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_EQ(Get(unit, kFault), 0);
    }
    Set(unit, kRounds, 3);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kFault), 0);
    EXPECT_EQ(Get(unit, kAnswers), 3);
    RemoveUnit(unit);
}

// Nobody could end it but who closes its session.
TEST_F(InstrumentsRunTest, AProgramThatReadsForEverCanBeClosed)
{
    Gexon* const unit = Hark();
    RemoveUnit(unit);
    EXPECT_EQ(m_standIn->OpenObjects(), 0);
}

TEST_F(InstrumentsRunTest, TheEngineStopsWhileAProgramReadsForEver) { (void)Hark(); }

TEST_F(InstrumentsRunTest, AReadEndsWhenAnotherClosesTheSession)
{
    Gexon* const unit = Hark();
    RefObject* refnum = nullptr;
    // Finds the refnum that the unit has opened and makes no new one, so the close below strikes
    // the session it reads from.
    EXPECT_EQ(RefObjFindNoCreate(*LText("ASRL1::INSTR").h, &refnum, TDRVisaRefnum("Instr"), nullptr), kNoErr);
    EXPECT_EQ(VisaClose(refnum), kNoErr);
    RunUntil([=] { return Get(unit, kStatus) < 0; });
    EXPECT_EQ(Get(unit, kStatus), kVisaAborted);
    RemoveUnit(unit);
}

// Built on the plain RunningEngine, so no StandIn is made. The unit goes on after the error, hence
// the reset before it is removed.
TEST_F(RunningEngine, WithoutTheVISALibraryUnitsGetAnError)
{
    Gexon* const unit = Load("hark.kq");
    ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
    RunUntil([=] { return Get(unit, kReads) > 0 && Get(unit, kStatus) == kVisaNoLibrary; });
    EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
    RunUntil([=] { return !IsActive(unit); });
    RemoveUnit(unit);
}
