// Programs wait for events and send them, in the whole engine. The test's thread is the main loop.
#include "engine/support/GuestContext.h"
#include "engine/support/RunningEngine.h"
#include "exec/systems/EContext.h"
#include "objects/IsARefnum.h"
#include "objects/ObjManagers.h"
#include "objects/RefObject.h"
#include "objects/sessions/GenEvent.h"
#include "objects/sessions/GMSession.h"
#include "server/refs/KQRef.h"
#include "services/events/EventOracle.h"
#include "services/events/EventRegistrations.h"
#include "services/events/UserEvents.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/refnums/TDSessionDAZu.h"

namespace {

using EventsRun = RunningEngine;

// Runs programs that register for events, send them or have units called for them, and checks that
// events and registrations end with their owners. A listener makes its events itself and shows
// their refnums on terminals, from which the test hands them to a sender or posts to them
// directly. Registration, stopping and release are completed by the main loop, which is this
// thread, so the tests turn it with RunUntil before they look at the result. Units that are called
// through a reference are kept from being purged until the reference is gone.
enum ListensTerminal : int32_t { kWanted, kListensError, kFirst, kSecond, kTotal, kTimeouts, kLast };
enum FiresTerminal : int32_t { kEvent, kCount, kSent, kFiresError };

// Asks whether a value event of this kind would still find a registration. The tests use it to see
// that a program has begun to wait and that nothing is left after its end.
bool AnybodyWaits() { return gEventOracle.ShouldGenerateEvent({kUserEvents, kValueEvent, 0}); }

TEST_F(EventsRun, OneProgramWaitsForWhatAnotherSends)
{
    // The second round shows that the first has left nothing behind that disturbs a new listener
    // or sender.
    for (int32_t run = 0; run < 2; run++) {
        Gexon* const listener = Load("listens.kq");
        Gexon* const sender = Load("fires.kq");
        Set(listener, kWanted, int32_t(10));
        ASSERT_EQ(ContextRunKQ(listener, 0, false, 0), kNoErr) << Lines();
        // The refnum is zero until the listener has made its event, so the sender can't be started
        // earlier.
        RunUntil([&] { return Get<uint32_t>(listener, kFirst) != 0; });
        Set(sender, kEvent, Get<uint32_t>(listener, kFirst));
        // Far more than the listener wants, so the sender is still busy when the event disappears
        // and has to report that.
        Set(sender, kCount, int32_t(1000000));
        ASSERT_EQ(ContextRunKQ(sender, 0, false, 0), kNoErr) << Lines();
        RunUntil([&] { return Get(listener, kTimeouts) == 1; });
        EXPECT_EQ(Get(listener, kListensError), 0) << Lines();
        // The listener adds up the first ten numbers: 1 + 2 + ... + 10 = 55.
        EXPECT_EQ(Get(listener, kTotal), 55);
        EXPECT_TRUE(IsActive(listener) && IsActive(sender)) << "the listener or the sender has ended too early";

        const int32_t last = 77;
        RunUntil([&] { return Get<uint32_t>(listener, kSecond) != 0; });
        // The second event is posted from the main thread, and this value is what lets the
        // listener end.
        EXPECT_EQ(PostJQUserEvent(Get<uint32_t>(listener, kSecond), &last), kNoErr);
        RunUntil([&] { return !IsActive(listener) && !IsActive(sender); });
        EXPECT_EQ(Get(listener, kLast), last);
        EXPECT_EQ(Get(sender, kFiresError), kArgErr) << "the event must end with the program that made it";
        EXPECT_GT(Get(sender, kSent), 10);
        EXPECT_FALSE(AnybodyWaits());
        RemoveUnit(sender);
        RemoveUnit(listener);
    }
}

TEST_F(EventsRun, AStoppedProgramLeavesNoRegistration)
{
    Gexon* const listener = Load("listens.kq");
    ASSERT_EQ(ContextRunKQ(listener, 0, false, 0), kNoErr) << Lines();
    // The stop must hit a program that is already waiting, or there would be no registration to
    // clean up.
    RunUntil([&] { return AnybodyWaits(); });
    EXPECT_EQ(ContextResetKQ(listener->m_execution.dataBlock, 0), kNoErr);
    RunUntil([&] { return !IsActive(listener); });
    EXPECT_FALSE(AnybodyWaits());
    RemoveUnit(listener);
}

// Outside code in a clump may run the main loop, as dialogs do. Programs of other applications can end during that.
TEST_F(EventsRun, EndWithTheirProgramWhateverTheThreadRuns)
{
    JQContext* guest = OpenGuestContext();
    MgErr err = kNoErr;
    // The two programs belong to different applications: the listener to the guest, the other one
    // to the main application.
    Gexon *const listener = LoadUnitFile("listens.kq", guest, &err), *const other = Load("listens.kq", "other.kq");
    ASSERT_EQ(err, kNoErr);
    ASSERT_EQ(ContextRunKQ(listener, 0, false, 0), kNoErr);
    RunUntil([=] { return Get<uint32_t>(listener, kFirst); });
    const auto event = int32_t(Get<uint32_t>(listener, kFirst));
    EXPECT_TRUE(CallIsARefnumFunction(kRefUserEvent, guest, event, 0));

    Shared<QElement*>& running = GetCurrentECTX()->running;
    // Makes this thread look as if it were running a clump of the other program while the listener
    // ends. The event must be released for the listener's end all the same, and not be taken for
    // something of the program that seems to run.
    running = &other->m_execution.dataBlock->Header()->goElement;
    EXPECT_EQ(ContextDoResetKQ(listener), kNoErr);
    while (IsActive(listener))
        RunIdleStep(false);
    // Must be undone before the other unit is removed, as the pointer leads into that unit's data.
    running = nullptr;
    EXPECT_FALSE(CallIsARefnumFunction(kRefUserEvent, guest, event, 0));
    RemoveUnit(other);
    EXPECT_EQ(CloseJQContextObj(&guest), kNoErr);
}

enum CallsTerminal : int32_t { kCallback, kCalls, kCallsEvent, kCallsError, kFirstNumber };
enum HearsTerminal : int32_t { kHeardDigits, kHeardValue, kHeardSource, kHeardOwn };

TEST_F(EventsRun, UnitsAreCalledForEvents)
{
    Gexon* const callee = Load("hears.kq");
    Gexon* const unit = Load("calls.kq");
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    uint32_t ref = 0;
    // Keeps the called unit in memory while a reference to it is in use. It is undone after the
    // reference has gone.
    callee->SetPurgeability(false);
    ASSERT_EQ(KQRefGetByName(app, QualifiedName("hears.kq"), {.type = callee->GetCPTM(), .options = kKQRefTrusted}, &ref), kNoErr);
    Set(unit, kCallback, ref);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kCallsError), 0) << Lines();
    // The called unit appends each number as a digit: 1, then 1 * 10 + 2 = 12, and so on up to
    // 12345.
    EXPECT_EQ(Get(callee, kHeardDigits), 12345);
    EXPECT_EQ(Get<uint32_t>(callee, kHeardSource), Get<uint32_t>(unit, kCallsEvent));
    EXPECT_FALSE(AnybodyWaits());

    // The main thread calls the unit itself, nested in its loop.
    DSTM types;
    // The registration names types by their position in this list: 0 is void, 1 the number for
    // both value and parameter, 2 the event's refnum.
    for (const TDR& type : {GetVoidTD(), GetiL(), GetUserEventRefTD()})
        ASSERT_EQ(types.AddEntry(TypeMapEntry(type, 0)), kNoErr);
    const uint32_t event = UserEventCreate(&types, 1);
    uint32_t registration = 0;
    const DynEventRegHandle wanted = DynEventAllocRegInfo(1, 1, &registration);
    const int32_t parameter = 9, value = 6;
    (*wanted)->Entries()[0] = {.eventCode = kValueEvent, .eventSource = kUserEvents, .flags = kCallsUnit, .map = &types, .refType = 2, .refs = &event,
                               .callback = ref, .parameterType = 1, .parameter = &parameter};
    ASSERT_EQ(DynEventRegister(nullptr, registration, wanted, 1, 0), kNoErr);
    // The checks that follow don't turn the main loop, so the unit must have run by the time this
    // returns. It appends the 6: 12345 * 10 + 6 = 123456.
    EXPECT_EQ(UserEventPost(nullptr, event, &types, 1, &value, nullptr), kNoErr);
    EXPECT_EQ(Get(callee, kHeardDigits), 123456);
    EXPECT_EQ(Get(callee, kHeardOwn), parameter);
    // The registration refers to the event, so it is freed before the event is destroyed.
    EXPECT_EQ(DynEventFreeRegInfo(nullptr, registration, 0, 0, 0), kNoErr);
    EXPECT_EQ(UserEventDestroy(nullptr, event), kNoErr);

    // No unit has this reference, so the program must report the bad reference instead of
    // registering it.
    Set(unit, kCallback, uint32_t(77));
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kCallsError), kBadKQRefErr);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    // The reference leaves the jar only when the main loop runs. Until then the called unit must
    // stay in memory.
    RunUntil([&] { return gKQRefJar.Size() == 0; });
    callee->SetPurgeability(true);
    RemoveUnit(unit);
    RemoveUnit(callee);
}

// The main thread opens the unit for a clump, and may be stopping that clump at the same time.
TEST_F(EventsRun, ProgramsCanBeStoppedWhileTheyRegisterUnits)
{
    Gexon* const callee = Load("hears.kq");
    Gexon* const unit = Load("calls.kq");
    uint32_t ref = 0;
    callee->SetPurgeability(false);
    ASSERT_EQ(KQRefGetByName(GetMyComputerJQContext()->GetImportedHandle(), QualifiedName("hears.kq"), {.type = callee->GetCPTM(), .options = kKQRefTrusted}, &ref), kNoErr);
    Set(unit, kCallback, ref);
    for (int32_t run = 0; run < 20; run++) {
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr) << Lines();
        // With run % 4 the stop comes after 0, 1, 2 or 3 steps of the main loop, so over 20 runs
        // it meets the registration five times at each of these stages.
        for (int32_t step = 0; step < run % 4; step++)
            RunIdleStep(true);
        (void)ContextResetKQ(unit->m_execution.dataBlock, 0);  // the program may have ended
        RunUntil([&] { return !IsActive(unit); });
        EXPECT_FALSE(AnybodyWaits());
    }
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RunUntil([&] { return gKQRefJar.Size() == 0; });
    callee->SetPurgeability(true);
    RemoveUnit(unit);
    RemoveUnit(callee);
}

// The called unit isn't stopped with the sender, as it belongs to other programs, too.
TEST_F(EventsRun, AUnitThatIsCalledMayEndThoughTheSenderIsStopped)
{
    const TimeLimit limit;
    Gexon* const callee = Load("heeds.kq");
    Gexon* const sender = Load("calls.kq");
    const DSHeader* const called = callee->m_execution.dataBlock->Header();
    // The called unit runs until this turns nonzero. Its address travels through the sender as the
    // event's number, so the variable has to outlive the unit's run.
    std::atomic<int32_t> mayEnd = 0;
    uint32_t ref = 0;
    callee->SetPurgeability(false);
    ASSERT_EQ(KQRefGetByName(GetMyComputerJQContext()->GetImportedHandle(), QualifiedName("heeds.kq"), {.type = callee->GetCPTM(), .options = kKQRefTrusted}, &ref), kNoErr);
    Set(sender, kCallback, ref);
    Set(sender, kCalls, 1);
    Set(sender, kFirstNumber, &mayEnd);
    ASSERT_EQ(ContextRunKQ(sender, 0, false, 0), kNoErr) << Lines();
    // The sender may be stopped only when the called unit is really running, as otherwise the case
    // under test wouldn't arise.
    RunUntil([=] { return called->running; });
    EXPECT_EQ(ContextResetKQ(sender->m_execution.dataBlock, 0), kNoErr);
    mayEnd = 1;
    while (called->running)  // the main loop doesn't run here, so nothing checks how long the stopped program takes
        ThSleep(1);
    // The unit has reached its regular end, as it shows the number that it was called with.
    EXPECT_EQ(Get<void*>(callee, 0), &mayEnd);
    RunUntil([=] { return !IsActive(sender); });
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RunUntil([] { return gKQRefJar.Size() == 0; });
    callee->SetPurgeability(true);
    RemoveUnit(sender);
    RemoveUnit(callee);
}

// Filled by the two functions below. They are found by their names, which is why they have C
// linkage, and have no object of their own to note the calls in.
std::vector<std::string> gMeterCalls;

}  // namespace

// The functions that the library of such sessions offers.
extern "C" MgErr MeterClose(uint32_t session) { return gMeterCalls.push_back("close " + std::to_string(session)), kNoErr; }
extern "C" MgErr MeterFreeEvents(uint32_t session, int32_t code) { return gMeterCalls.push_back("free " + std::to_string(session) + " " + std::to_string(code)), kNoErr; }

TEST_F(EventsRun, SessionsOfLibrariesFireEvents)
{
    // The library's own code is 7. It is registered with the bit 0x40000000 added, but fired and
    // freed as plain 7.
    constexpr uint32_t kLong = 3, kCode = 0x40000007;
    const TDR type = TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Meters", "Meter"));
    ASSERT_EQ(GMRegisterRCGenSessionInfo("Meters", "Meter", "Quormex", "", "MeterClose", -1, kRefUserDefined, 1, "", "MeterFreeEvents", ""), kNoErr);
    const GMEventParam params[] = {{kLong, 0, "session"}, {kLong, 0, nullptr}, {kLong, 0, nullptr}, {kLong, 0, nullptr}, {kLong, 0, "count"}};
    ASSERT_EQ(GMAddRCGenEventInfo(kRefUserDefined, "Meters", "Meter", std::size(params), params, nullptr, int32_t(kCode)), kNoErr);
    RefObject* refnum = nullptr;
    {
        // The mutex is held for the registration of the session and released before the events are
        // set up.
        const ThMutexHolder hold(gRefObjMutex);
        ASSERT_EQ(GMRegisterSesnTDR(nullptr, 5, 0, &refnum, type, -1, nullptr), kNoErr);
    }
    DSTM types;
    uint32_t registration = 0;
    // The same type is added twice so that position 1 exists, which refType names below.
    for (int32_t i = 0; i < 2; i++)
        ASSERT_EQ(types.AddEntry(TypeMapEntry(type, 0)), kNoErr);
    const DynEventRegHandle wanted = DynEventAllocRegInfo(1, 0, &registration);
    (*wanted)->Entries()[0] = {.eventCode = kCode, .eventSource = kRefUserDefined, .map = &types, .refType = 1, .refs = &refnum};
    ASSERT_EQ(DynEventRegister(nullptr, registration, wanted, 1, 0), kNoErr);

    const LStrHandle kind = NewLStrFromStdString("Meters"), cls = NewLStrFromStdString("Meter");
    const int32_t count = 3;
    // The values are passed as a list of pointers. It has one element here, for the last
    // parameter, "count".
    const void* data = &count;
    const uint32_t queue = (*wanted)->queue;
    EXPECT_EQ(OMEventFired2(6, kRefUserDefined, kind, cls, 7, &data), kArgErr) << "an event was accepted for a session that has no registration";
    EXPECT_EQ(OMEventFired2(5, kRefUserDefined, kind, cls, 7, &data), kNoErr);
    uint32_t ref = 0;
    AbstractEvent* const event = gEventOracle.GetEventData(queue, &ref);
    ASSERT_TRUE(event);
    // The event carries the session's refnum in 32 bits, so the pointer is shortened in the same
    // way for the comparison.
    EXPECT_EQ(ref, uint32_t(uintptr_t(refnum)));
    EXPECT_EQ(*static_cast<int32_t*>(event->Value()), count);
    // Ends the handling of the event that was just fetched, before the next one is fired.
    gEventOracle.DecrementHandlers(queue);
    EXPECT_EQ(OMEventFired2(5, kRefUserDefined, kind, cls, 7, &data), kNoErr);
    // The event before is still waiting in the queue, and flushing must take it out undelivered.
    EXPECT_EQ(OMFlushPendingEvents(5, kRefUserDefined, kind, cls), kNoErr);
    EXPECT_TRUE(gEventOracle.Peek(queue).IsNone());

    gMeterCalls.clear();
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
    // Closing frees the registered event first and closes the session afterwards, while the
    // session's number is still valid for the library.
    EXPECT_EQ(gMeterCalls, (std::vector<std::string>{"free 5 7", "close 5"}));
    EXPECT_EQ(OMEventFired2(5, kRefUserDefined, kind, cls, 7, &data), kArgErr);
    EXPECT_EQ(DynEventFreeRegInfo(nullptr, registration, 0, 0, 0), kNoErr);
    DSDisposeHandle(kind);
    DSDisposeHandle(cls);
}
