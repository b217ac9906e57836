// Programs that wait for events and send them, in the whole engine; the test is its main loop.
#include "app/RunningEngine.h"
#include "server/KQRef.h"
#include "services/events/EventOracle.h"
#include "services/events/UserEvents.h"

namespace {

using EventsRun = RunningEngine;

// These numbers go to Get and Set as the terminals of listens.kq and fires.kq, so their order
// carries meaning: kWanted is 0 and kLast is 6.
enum ListensTerminal : int32_t { kWanted, kListensError, kFirst, kSecond, kTotal, kTimeouts, kLast };
enum FiresTerminal : int32_t { kEvent, kCount, kSent, kFiresError };

// Asks the oracle, without sending anything, whether a user event would find a taker. The tests
// use it to wait for a registration and to see that none is left.
bool AnybodyWaits() { return gEventOracle.ShouldGenerateEvent({kUserEvents, kValueEvent, 0}); }

TEST_F(EventsRun, OneProgramWaitsForWhatAnotherSends)
{
    Gexon* const listener = Load("listens.kq");
    Gexon* const sender = Load("fires.kq");
    // Both units stay loaded for the second round, so it also shows that the first one left
    // nothing behind that hinders a new start.
    for (int32_t run = 0; run < 2; run++) {
        Set(listener, kWanted, int32_t(10));
        ASSERT_EQ(ContextRunKQ(listener, 0, 0, 0), kNoErr) << Lines();
        // The listener makes the event that the sender needs, so it has to be registered and show
        // a number other than 0 before the sender may start.
        RunUntil([&] { return AnybodyWaits(); });
        RunUntil([&] { return Get<uint32_t>(listener, kFirst) != 0; });
        Set(sender, kEvent, Get<uint32_t>(listener, kFirst));
        // Far more than the ten that are wanted: the sender is still busy when the listener ends,
        // and so meets the error expected below.
        Set(sender, kCount, int32_t(1000000));
        ASSERT_EQ(ContextRunKQ(sender, 0, 0, 0), kNoErr) << Lines();
        RunUntil([&] { return Get(listener, kTimeouts) == 1; });
        EXPECT_EQ(Get(listener, kListensError), 0) << Lines();
        // Ten values were wanted, and 1 + 2 + ... + 10 = 55.
        EXPECT_EQ(Get(listener, kTotal), 55);
        EXPECT_TRUE(IsActive(listener) && IsActive(sender)) << "nobody hears the sender any more";

        const int32_t last = 77;
        RunUntil([&] { return Get<uint32_t>(listener, kSecond) != 0; });
        // This time the test itself sends, through the listener's second event, and that value
        // lets both programs end.
        EXPECT_EQ(PostJQUserEvent(Get<uint32_t>(listener, kSecond), &last), kNoErr);
        RunUntil([&] { return !IsActive(listener) && !IsActive(sender); });
        EXPECT_EQ(Get(listener, kLast), last);
        EXPECT_EQ(Get(sender, kFiresError), kArgErr) << "the event ended with the program that made it";
        EXPECT_GT(Get(sender, kSent), 10);
        EXPECT_FALSE(AnybodyWaits());
        // The wait above is for exactly 1, and a count left from this round could meet it too
        // early.
        Set(listener, kTimeouts, 0);
    }
    RemoveUnit(sender);
    RemoveUnit(listener);
}

TEST_F(EventsRun, AStoppedProgramLeavesNoRegistration)
{
    Gexon* const listener = Load("listens.kq");
    ASSERT_EQ(ContextRunKQ(listener, 0, 0, 0), kNoErr) << Lines();
    // A reset before the registration would prove nothing.
    RunUntil([&] { return AnybodyWaits(); });
    EXPECT_EQ(ContextResetKQ(listener->m_execution.dataBlock, 0), kNoErr);
    RunUntil([&] { return !IsActive(listener); });
    EXPECT_FALSE(AnybodyWaits());
    RemoveUnit(listener);
}

enum CallsTerminal : int32_t { kCallback, kCalls, kCallsEvent, kCallsError };
enum HearsTerminal : int32_t { kHeardDigits, kHeardValue, kHeardSource };

TEST_F(EventsRun, UnitsAreCalledForEvents)
{
    Gexon* const callee = Load("hears.kq");
    Gexon* const unit = Load("calls.kq");
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    uint32_t ref = 0;
    callee->SetPurgeability(false);
    // The reference is fetched by name, and it stays held over both runs until KQRefRelease below.
    ASSERT_EQ(KQRefGetByName(app, QualifiedName("hears.kq"), callee->GetCPTM(), kKQRefTrusted, nullptr, nullptr, &ref, nullptr, nullptr), kNoErr);
    Set(unit, kCallback, ref);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kCallsError), 0) << Lines();
    EXPECT_EQ(Get(callee, kHeardDigits), 12345);
    EXPECT_EQ(Get<uint32_t>(callee, kHeardSource), Get<uint32_t>(unit, kCallsEvent));
    EXPECT_FALSE(AnybodyWaits());
    // A number that isn't the reference: the same unit now has to report an error.
    Set(unit, kCallback, uint32_t(77));
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kCallsError), kBadKQRefErr);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    // The units are removed only after the main loop has run until no reference is left.
    RunUntil([&] { return gKQRefJar.Size() == 0; });
    callee->SetPurgeability(true);
    RemoveUnit(unit);
    RemoveUnit(callee);
}

}  // namespace
