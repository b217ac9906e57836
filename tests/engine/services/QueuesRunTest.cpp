// Queues between the clumps of compiled units, in the whole engine.
#include "engine/support/RunningEngine.h"
#include "objects/IsARefnum.h"
#include "services/probes/AfterProbes.h"
#include "services/probes/ToProbeString.h"
#include "support/Sequences.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>

namespace {

// Runs programs whose loops hand each other elements through queues and notifiers, and checks that
// nothing is lost and that no queue outlives its program. The tests set a count on a terminal, run
// the unit to its end or stop it on the way, and compare the terminals afterwards. Units are run
// several times without being loaded anew, so leftovers of an earlier run would show up in the
// next one.
enum ExchangeTerminal : int32_t { kExchanged, kEnd, kQueue, kExchangeTotal, kExchangeTimeouts, kReleased };

class QueuesRunTest : public RunningEngine {
protected:
    // Returns the text that a probe shows for the queue.
    static std::string TextOf(uint32_t refnum, const Gexon* unit)
    {
        LStrHandle handle = nullptr;
        std::string text;
        EXPECT_EQ(ConvertForProbe(TDRQueueRefnum(GetiL(), nullptr), &refnum, unit, GetStringTD(), &handle), kNoErr);
        EXPECT_EQ(ConvertLStrToStdString(handle, &text, true), kNoErr);
        return text;
    }
    // Tells whether the refnum still belongs to a living queue. A terminal keeps showing the
    // number after the queue has gone.
    static bool IsQueue(uint32_t refnum) { return CallIsARefnumFunction(kRefQueue, GetMyComputerJQContext(), int32_t(refnum), 0); }
};

}  // namespace

TEST_F(QueuesRunTest, LoopsHandEachOtherElementsAndWait)
{
    Gexon* const unit = Load("exchange.kq");
    // The same unit takes 5, 1000 and then 16384 elements, and its results must start from zero in
    // each run.
    for (const int32_t count : {5, 1000, 0x4000}) {
        Set(unit, kExchanged, count);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kExchangeTotal), count);
        EXPECT_EQ(Get(unit, kExchangeTimeouts), 1);
        EXPECT_EQ(Get(unit, kReleased), 1);
        EXPECT_FALSE(IsQueue(Get<uint32_t>(unit, kQueue)));
    }
    RemoveUnit(unit);
}

TEST_F(QueuesRunTest, AStoppedProgramWaitsNoLongerAndLeavesNoQueue)
{
    InstallTexts();
    Gexon* const unit = Load("exchange.kq");
    // With this terminal off the program doesn't end by itself, but goes on waiting at its queue
    // until it is stopped.
    Set<uint8_t>(unit, kEnd, 0);
    Set(unit, kExchanged, 10);
    for (int round = 0; round < 3; round++) {
        // Otherwise the 1 from the round before would end the wait below before the new run has
        // got anywhere.
        Set(unit, kExchangeTimeouts, 0);
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        // The timeout shows that the ten elements have been handed over and the program waits at
        // an empty queue, hence the "(0 elements)" below.
        RunUntil([=] { return Get(unit, kExchangeTimeouts) == 1; });
        const auto queue = Get<uint32_t>(unit, kQueue);
        EXPECT_TRUE(IsQueue(queue));
        char number[20];
        std::snprintf(number, sizeof number, " - 0x%x", unsigned(queue));
        EXPECT_EQ(TextOf(queue, unit), std::string("(no name)") + number);
        EXPECT_EQ(MakeProbeString(TDRQueueRefnum(GetiL(), nullptr), &queue, unit), std::string("(no name) (0 elements)") + number);
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_FALSE(IsQueue(Get<uint32_t>(unit, kQueue)));
    }
    RemoveUnit(unit);
}

enum AnnounceTerminal : int32_t { kAnnounced, kHeard, kSeveral };

TEST_F(QueuesRunTest, AClumpHearsEachNotification)
{
    Gexon* const unit = Load("announce.kq");
    // The 20 after the 100 shows that the number heard belongs to the current run.
    for (const int32_t count : {1, 100, 20}) {
        Set(unit, kAnnounced, count);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kHeard), count);
        EXPECT_EQ(Get(unit, kSeveral), 1);
    }
    RemoveUnit(unit);
}

// Three programs, each with instances of a unit that follow its notifier. They are stopped at any time, and begin anew.
TEST_F(QueuesRunTest, NotifiersAreFollowedByManyAndLeftWhenTheyAreStopped)
{
    enum { kCount, kLast, kWrong };
    Place("follows.kq");
    // One file is loaded under three names, which gives three programs with data of their own.
    Gexon* const programs[] = {Load("heralds.kq"), Load("heralds.kq", "heralds2.kq"), Load("heralds.kq", "heralds3.kq")};
    RunSequences(10, [&](Sequence& sequence) {
        for (int32_t step = 0; step < 20; step++) {
            Gexon* const program = sequence.OneOf(programs);
            if (IsActive(program)) {
                sequence.Note("stop " + program->m_identity.GetDelimitedName());
                EXPECT_EQ(ContextDoResetKQ(program), kNoErr);
            } else {
                // Half of the starts get a count that is never reached, so these programs run
                // until they are stopped. It is INT32_MAX - 1 because the last number is one more
                // than the count, and 2147483646 + 1 still fits. The others stay below 2000 and
                // may end by themselves.
                const int32_t count = sequence.OneIn(2) ? INT32_MAX - 1 : int32_t(sequence.Below(2000));
                sequence.Note("start " + program->m_identity.GetDelimitedName() + " with " + std::to_string(count));
                Set(program, kCount, count);
                EXPECT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
            }
            RunIdleStep(true);
        }
        for (Gexon* const program : programs) {
            // Only the programs with the huge count need a stop here. The others are left to reach
            // their end.
            if (IsActive(program) && Get(program, kCount) == INT32_MAX - 1) {
                EXPECT_EQ(ContextDoResetKQ(program), kNoErr);
            }
            RunUntil([=] { return !IsActive(program); });
            EXPECT_EQ(Get(program, kWrong), 0) << Lines();
            Set(program, kCount, 100);
            RunToEnd(program);
            // A whole run after the random stops: with a count of 100 the last number is 101.
            EXPECT_EQ(Get(program, kLast), 101);
            EXPECT_EQ(Get(program, kWrong), 0) << Lines();
        }
    });
    std::ranges::for_each(programs, RemoveUnit);
}
