// Compiled units use instruments in the whole engine. modules/visa32.c of the instruments' tests stands in for the real library.
#include "engine/support/RunningEngine.h"
#include "external/Installed.h"
#include "instruments/visa/StandIn.h"
#include "instruments/visa/VisaAttributes.h"
#include "instruments/visa/VisaEvents.h"
#include "instruments/visa/VisaOpening.h"
#include "support/EngineThread.h"
#include "support/FailingPrograms.h"
#include "support/LeakCheck.h"
#include "support/TimeLimit.h"
#include <gmock/gmock.h>
#include <unistd.h>

using testing::HasSubstr;

namespace {

enum TalkTerminal : int32_t { kResource, kRounds, kLate, kQuestion, kAlarm, kAnswers, kCounted, kFault };
// These are the places of the terminals of hark.kq, which Hark starts.
enum HarkTerminal : int32_t { kHarkResource, kLimit, kEvent, kReads, kStatus };

class InstrumentsRunTest : public RunningEngine {
protected:
    using RunningEngine::RunningEngine;
    void SetUp() override
    {
        RunningEngine::SetUp();
        m_standIn.emplace();
    }
    void TearDown() override
    {
        // The engine has to be gone first, since some tests leave sessions open on purpose and
        // rely on its end to close them.
        RunningEngine::TearDown();
        EXPECT_EQ(m_standIn->OpenObjects(), 0);
    }
    // Runs a unit that reads without end, or waits for that event.
    Gexon* Hark(uint32_t event = 0)
    {
        Gexon* const unit = Load("hark.kq");
        Set(unit, kEvent, event);
        EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        // The unit's own count shows that it has got going. Without an event, a read must also be
        // pending in the library, because the tests that follow want to interrupt one.
        RunUntil([=, this] { return Get(unit, kReads) > 0 && (event || m_standIn->Reads() > 0); });
        return unit;
    }

    // Sends a message through the session that the program has opened.
    static void Tell(const char* name, const char* message)
    {
        uint32_t session = 0, count = 0;
        RefObject* refnum = nullptr;
        // The refnum is only looked up, not created, so this works only while the session that the
        // program opened under this name still exists.
        EXPECT_EQ(RefObjFindNoCreate(*LText(name).h, &refnum, TDRVisaRefnum("Instr"), nullptr), kNoErr);
        EXPECT_EQ(VGetSession(refnum, TDR(), &session), kNoErr);
        EXPECT_EQ(CallVisa(&VisaCalls::viWrite, session, reinterpret_cast<const uint8_t*>(message), uint32_t(std::strlen(message)), &count), 0);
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
    // The handles are counted after a first run, so that what is allocated only once doesn't
    // matter. A leak of one handle in each of the 1000 rounds would go far beyond the 5 that are
    // allowed.
    const uint32_t handles = HandlesInUse();
    Set(unit, kRounds, 1000);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kFault), 0);
    EXPECT_EQ(Get(unit, kAnswers), 1000);
    EXPECT_GT(Get(unit, kCounted), 1);  // after many rounds: in a short run the other clump may come too late
    EXPECT_LE(HandlesInUse(), handles + 5);
    EXPECT_EQ(m_standIn->OpenObjects(), 0);
    RemoveUnit(unit);
}

// Units pass sessions on, as inputs and as outputs.
TEST_F(InstrumentsRunTest, UnitsHandSessionsOn)
{
    // The terminals are numbered from 1 here, so kHireAnswered is 2 and kHireError is 3.
    enum { kHireRounds = 1, kHireAnswered, kHireError };
    Place("queries.kq");
    Gexon* const program = Load("hires.kq");
    Set(program, kHireRounds, 20);
    RunToEnd(program);
    EXPECT_EQ(Get(program, kHireError), 0) << Lines();
    EXPECT_EQ(Get(program, kHireAnswered), 20);
    RemoveUnit(program);
}

// The allocation may fail on any of the program's threads.
TEST_F(InstrumentsRunTest, AProgramEndsWithoutMemoryAndRunsAgain)
{
    const TimeLimit limit(600);
    Gexon* const unit = Load("talk.kq");
    RunToEnd(unit);
    bool wasHit = true;
    // Each pass lets the failure come one allocation later, until a run ends without having met
    // it. If a run made 50 allocations, the passes with 0 to 49 would be hit and the one with 50
    // would end the loop.
    for (int32_t after = 0; wasHit && !HasFailure(); after++) {
        {
            const FailingPrograms noMemory(after);
            // Nothing is asked of this run except that it ends, since its results depend on which
            // allocation failed.
            RunToEnd(unit);
            wasHit = FailingPrograms::HaveFailed();
        }
        // Memory is available again here, so the same unit must now succeed and leave no session
        // behind.
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kFault), 0) << "no memory after " << after << " allocations: " << Lines();
        EXPECT_EQ(Get(unit, kAnswers), 1);
        EXPECT_EQ(m_standIn->OpenObjects(), 0) << "sessions are left open, with no memory after " << after << " allocations";
    }
    RemoveUnit(unit);
}

TEST_F(InstrumentsRunTest, AProgramIsStoppedAtAnyTimeAndRunsAgain)
{
    Gexon* const unit = Load("talk.kq");
    Set(unit, kRounds, 1000);
    for (int32_t stop = 0; stop < 30; stop++) {
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        // The stops are spread over the run: stop 13, for example, waits for a count of 3, and
        // every tenth doesn't wait at all. A run that is already over ends the wait too, or it
        // could last for ever.
        RunUntil([=] { return Get(unit, kCounted) >= stop % 10 || !IsActive(unit); });
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_EQ(Get(unit, kFault), 0);
    }
    // After all the stops, a short run must still give every answer.
    Set(unit, kRounds, 3);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kFault), 0);
    EXPECT_EQ(Get(unit, kAnswers), 3);
    RemoveUnit(unit);
}

// Returns the session that was passed to the first such call.
static std::string SessionIn(const std::string& log, const std::string& call)
{
    // The search starts with a line break and ends with the bracket, so viWrite isn't mistaken for
    // viWriteFromFile. The 2 skips these two characters: in a line \"viWrite(5, *IDN?, 5)\" the
    // result starts at the 5 after the bracket and ends before the comma. The call must be in the
    // log.
    const size_t number = log.find("\n" + call + "(") + call.size() + 2;
    return log.substr(number, log.find_first_of(",)", number) - number);
}

// The log must have these calls in this order, among others. S stands for the session.
static void ExpectCalls(const std::string& log, const std::string& session, std::initializer_list<std::string> calls)
{
    // The place stays on the line break before the call that was found. The break after that call
    // also opens the next line, so calls on neighbouring lines are both found.
    size_t place = 0;
    for (std::string call : calls) {
        // Only the S right after the bracket is replaced: for session 7, viClose(S) becomes
        // viClose(7). Calls that go to the resource manager have a number there already and stay
        // as they are.
        if (const size_t argument = call.find("(S"); argument != std::string::npos)
            call.replace(argument + 1, 1, session);
        place = log.find("\n" + call + "\n", place);
        ASSERT_NE(place, std::string::npos) << call << " is missing or out of order in\n" << log;
    }
}

// Each routine must have its place in the table, and each argument its place in the call.
TEST_F(InstrumentsRunTest, OrdersReachTheLibrary)
{
    Gexon* const unit = Load("orders.kq");
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, 3), 0);
    EXPECT_EQ(Get(unit, 4), 2);
    // The library works with files of the host, so the log must show the host's path instead of
    // /c/answer.
    const std::string log = m_standIn->TakeLog(), file = target::hostPath("/c/answer");
    ExpectCalls(log, SessionIn(log, "viWrite"),
                {"viFindRsrc(1, GPIB2::5::INSTR)", "viOpen(1, GPIB2::5::INSTR, 4, 700)", "viWrite(S, *IDN?, 5)", "viRead(S, 100)", "viAssertTrigger(S, 7)",
                 "viReadSTB(S)", "viClear(S)", "viSetBuf(S, 16, 500)", "viFlush(S, 64)", "viGpibControlREN(S, 2)", "viVxiCommandQuery(S, 3, 0x8)",
                 "viAssertIntrSignal(S, -1, 9)", "viAssertUtilSignal(S, 4)", "viMapTrigger(S, -2, 3, 5)", "viUnmapTrigger(S, -2, 3)",
                 "viReadToFile(S, " + file + ", 100)", "viWriteFromFile(S, " + file + ", 3)", "viGpibCommand(S, *IDN?, 5)", "viGpibControlATN(S, 6)",
                 "viGpibPassControl(S, 1, 2)", "viGpibSendIFC(S)", "viClose(S)"});
    RemoveUnit(unit);
}

TEST_F(InstrumentsRunTest, ProgramsUseRegistersEventsAndDrivers)
{
    InstallModule("sim.out");
    Gexon* const unit = Load("gauges.kq");
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, 3), 0);
    const std::string log = m_standIn->TakeLog();
    // The unit uses two sessions, each recognized by a call that only it makes. Both searches
    // begin at the start of the same log, so the order is checked within each session but not
    // between them.
    ExpectCalls(log, SessionIn(log, "viOut16"),
                {"viOut16(S, 1, 0x4, 0x1234)", "viIn16(S, 1, 0x4)", "viOut16Ex(S, 1, 0x8, 0x1234)", "viIn16Ex(S, 1, 0x8)", "viMoveIn16(S, 1, 0x8, 2)",
                 "viMoveOut16(S, 1, 0x10, 2)", "viMoveOut16Ex(S, 1, 0xc, 2)", "viMoveIn16Ex(S, 1, 0xc, 1)", "viMove(S, 1, 0x8, 2, 2, 0x14, 2, 3)",
                 "viMoveEx(S, 1, 0x8, 2, 2, 0xc, 2, 1)", "viMapAddress(S, 1, 0x8, 16, 0, 0x9)", "viUnmapAddress(S)", "viMapAddressEx(S, 1, 0x8, 16, 1, 0x9)",
                 "viMemAlloc(S, 10)", "viMemFree(S, 0x80)", "viMemAllocEx(S, 11)", "viMemFreeEx(S, 0x100000080)", "viSetAttribute(S, 0x3fff001a, 600)",
                 "viStatusDesc(S, 0)", "viLock(S, 2, 5, scope)", "viUnlock(S)", "viClose(S)"});
    ExpectCalls(log, SessionIn(log, "viEnableEvent"),
                {"viEnableEvent(S, 0x3fff2037, 1, 0)", "viUsbControlOut(S, 3, 4, 1, 2, 5)", "viUsbControlIn(S, 3, 4, 1, 2, 9)",
                 "viDiscardEvents(S, 0x3fff2037, 1)", "viDisableEvent(S, 0x3fff2037, 1)", "viClose(S)"});
    RemoveUnit(unit);
}

TEST_F(InstrumentsRunTest, ClumpsTakeTurns)
{
    Gexon* const unit = Load("shares.kq");
    // The same unit runs with a serial device and with a GPIB device, and must keep its clumps
    // apart on both.
    for (const char* const resource : {"ASRL1::INSTR", "GPIB2::5::INSTR"}) {
        LText name(resource);
        Set(unit, 0, name.h);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, 2), 0) << "two clumps used the device at once: " << resource;
        EXPECT_EQ(Get(unit, 3), 40);
    }
    RemoveUnit(unit);
}

// The instrument answers only after its program was removed.
TEST_F(InstrumentsRunTest, LateAnswersHurtNobody)
{
    for (int round = 0; round < 3; round++) {
        Gexon* const unit = Load("talk.kq");
        LText deaf("DEAF 600000");
        Set(unit, kLate, deaf.h);
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        // The program must be inside its read before it is removed, or there would be no late
        // answer.
        RunUntil([=, this] { return m_standIn->Reads() == 1; });
        RemoveUnit(unit);
        // Removing the unit must not wait for the instrument, so the read is still pending in the
        // library.
        EXPECT_EQ(m_standIn->Reads(), 1);
        // Now the answer arrives, and the unit that asked for it no longer exists. The session
        // does, since Tell finds it by its name.
        Tell("GPIB2::5::INSTR", "HEAR");
        RunUntil([this] { return m_standIn->Reads() == 0; });
    }
    Gexon* const unit = Load("talk.kq");
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kAnswers), 1);
    EXPECT_EQ(Get(unit, kFault), 0);
    RemoveUnit(unit);
}

// Such an instrument blocks all threads that end a call or a session there, while the main loop goes on.
TEST_F(InstrumentsRunTest, AProgramIsStoppedWhileItsInstrumentStandsStill)
{
    const TimeLimit limit;
    Gexon* const unit = Load("talk.kq");
    LText deaf("DEAF 600000"), still("STILL"), question("*IDN?");
    Set(unit, kLate, deaf.h);
    Set(unit, kQuestion, still.h);
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    RunUntil([=, this] { return m_standIn->Reads() == 1; });
    EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
    RunUntil([=] { return !IsActive(unit); });
    // The run is over although its read is still pending: the engine has let go of the call
    // without waiting for its end.
    EXPECT_EQ(m_standIn->Reads(), 1);
    Set(unit, kLate, question.h);
    Set(unit, kQuestion, question.h);
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    // The new run has been started while the old read is still pending, and only now may the
    // instrument go on. The old answer could therefore reach the new run if the two weren't kept
    // apart.
    Tell("GPIB2::5::INSTR", "HEAR");
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get(unit, kFault), 0);
    EXPECT_EQ(Get(unit, kAnswers), 1) << "the program must receive its own answer, not that of the stopped run";
    RemoveUnit(unit);
}

// Sites can have the engine close sessions that programs forget.
class ClosingInstruments : public InstrumentsRunTest {
protected:
    ClosingInstruments() : InstrumentsRunTest("visa.autoClose=True\n") {}
};
TEST_F(ClosingInstruments, CloseAlsoWhenOneStandsStill)
{
    const TimeLimit limit;
    uint32_t other = 0;
    ASSERT_EQ(VisaNeedRM(), kNoErr);
    // This session is opened directly at the library, without a refnum, so it doesn't belong to
    // any program. It serves to give orders to the device and remains when the engine closes the
    // others.
    ASSERT_EQ(CallVisa(&VisaCalls::viOpen, gDefaultRMSesn.load(), "ASRL1::INSTR", 0u, 0u, &other), 0);
    const auto tell = [=](const char* message) {
        uint32_t count = 0;
        EXPECT_EQ(CallVisa(&VisaCalls::viWrite, other, reinterpret_cast<const uint8_t*>(message), uint32_t(std::strlen(message)), &count), 0);
    };
    Gexon* const unit = Load("leaves.kq");
    // The device must stand still before the program runs, so that closing its session gets stuck.
    tell("STILL");
    RunToEnd(unit);
    // One object is the test's own session; anything beyond it is what the engine couldn't close
    // yet.
    EXPECT_GT(m_standIn->OpenObjects(), 1);
    tell("HEAR");
    RunUntil([&] { return m_standIn->OpenObjects() == 1; });
    EXPECT_EQ(CloseVisaObject(other), 0);
    RemoveUnit(unit);
}
TEST_F(ClosingInstruments, CloseWithTheirProgram)
{
    Gexon* const unit = Load("leaves.kq");
    for (int round = 0; round < 2; round++) {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, 1), 0);
        // The end of the run doesn't mean that its sessions are closed already, so the test waits
        // for that.
        RunUntil([&] { return m_standIn->OpenObjects() == 0; });
    }
    RemoveUnit(unit);
}

// Like most serial ports, this one allows only one session at a time, and takes a moment to close.
namespace port {

// Zero means that the port is free. The variable is atomic because the test polls it while a close
// may still be going on in another thread.
std::atomic<uint32_t> gSession;

int32_t Open(uint32_t manager, const char* name, uint32_t mode, uint32_t timeout, uint32_t* session)
{
    constexpr int32_t kIsBusy = int32_t(0xBFFF0072);
    const int32_t status = gSession ? kIsBusy : OtherCalls::standIn.viOpen(manager, name, mode, timeout, session);
    if (!status)
        gSession = *session;
    return status;
}
int32_t Close(uint32_t object)
{
    const bool isPort = object == gSession;
    // The port stays taken for these 50 milliseconds and until the real close has returned. A next
    // run that doesn't wait for the close is thus refused by Open.
    if (isPort)
        usleep(50000);
    const int32_t status = OtherCalls::standIn.viClose(object);
    if (isPort)
        gSession = 0;
    return status;
}

}  // namespace port

TEST_F(ClosingInstruments, ThatOnlyOneMayHaveAreFreeForTheNextRun)
{
    Gexon* const unit = Load("leaves.kq");
    const OtherCalls calls;
    gVisaLib.viOpen = port::Open;
    gVisaLib.viClose = port::Close;
    for (int round = 0; round < 5; round++) {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, 1), 0) << "run " << round;
    }
    // The close after the last run may still be asleep in port::Close, and it should be through
    // before the test takes the library away.
    RunUntil([] { return !port::gSession; });
    RemoveUnit(unit);
}
TEST_F(InstrumentsRunTest, SessionsOutliveTheirProgram)
{
    Gexon* const unit = Load("leaves.kq");
    RunToEnd(unit);
    RemoveUnit(unit);
    EXPECT_EQ(m_standIn->OpenObjects(), 2) << "the session and its event must still be open";
}

// A program can be closed whatever it waits for, and its session remains open for others.
TEST_F(InstrumentsRunTest, AProgramThatWaitsForEverCanBeClosed)
{
    // Zero makes the unit read; the other two make it wait for one kind of event and for any
    // enabled event.
    for (const uint32_t event : {uint32_t(0), uint32_t(kVisaServiceRequest), uint32_t(kVisaAllEnabledEvents)}) {
        Gexon* const unit = Hark(event);
        RemoveUnit(unit);
        EXPECT_EQ(m_standIn->OpenObjects(), 1) << event;
    }
}

TEST_F(InstrumentsRunTest, AProgramThatReadsForEverEndsThoughNobodyWaitsForThat)
{
    Gexon* const unit = Hark();
    ASSERT_EQ(ContextResetKQ(unit->m_execution.dataBlock, 0), kNoErr);
    RunUntil([=] { return !IsActive(unit); });
    RemoveUnit(unit);
}

TEST_F(InstrumentsRunTest, AStopEndsNobodyElsesRead)
{
    Gexon* const unit = Hark();
    RefObject* refnum = nullptr;
    EXPECT_EQ(RefObjFindNoCreate(*LText("ASRL1::INSTR").h, &refnum, TDRVisaRefnum("Instr"), nullptr), kNoErr);
    // The 1 stands for a read that hasn't returned; success will replace it by 0.
    std::atomic<int32_t> status = 1;
    EngineThread other([&] {
        VisaIOState state{};
        LText answer;
        uint32_t count = 0;
        EXPECT_EQ(VisaReadWriteCore(refnum, &answer.h, 100, &count, &state, true, nullptr, 0), kNoErr);
        status = state.status;
    });
    // Both reads are now pending on the same session, that of the unit and that of the thread, so
    // a stop could hit the wrong one.
    RunUntil([this] { return m_standIn->Reads() == 2; });
    ASSERT_EQ(ContextResetKQ(unit->m_execution.dataBlock, 0), kNoErr);
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(status, 1) << "the read must continue after the program was stopped";
    // The question gives the device something to answer, which lets the remaining read succeed.
    Tell("ASRL1::INSTR", "*IDN?");
    RunUntil([&] { return status != 1; });
    EXPECT_EQ(status, 0);
    other.Join();
    RemoveUnit(unit);
}

// The library can end only all calls of a session at once, but other callers must go on waiting.
TEST_F(InstrumentsRunTest, AStopEndsNobodyElsesWait)
{
    Gexon* const unit = Hark();
    RefObject* refnum = nullptr;
    EXPECT_EQ(RefObjFindNoCreate(*LText("ASRL1::INSTR").h, &refnum, TDRVisaRefnum("Instr"), nullptr), kNoErr);
    uint32_t other = 0;
    ASSERT_EQ(CallVisa(&VisaCalls::viOpen, gDefaultRMSesn.load(), "ASRL1::INSTR", 0u, 0u, &other), 0);
    // A lock keeps out other sessions only, so it is taken by a second one. VisaLock in the thread
    // below then has to wait for it.
    ASSERT_EQ(CallVisa(&VisaCalls::viLock, other, uint32_t(kVisaExclusiveLock), 0u, static_cast<const char*>(nullptr), static_cast<char*>(nullptr)), 0);
    ASSERT_EQ(VisaEnableEvent(refnum, kVisaServiceRequest, kVisaQueue, 0, nullptr, 0), kNoErr);
    std::atomic<int32_t> event = 1, lock = 1;
    EngineThread waits([&] { event = VisaWaitOnEvent(refnum, kVisaServiceRequest, kVisaNoTimeout, nullptr, 0, nullptr, nullptr, nullptr); });
    EngineThread locks([&] { lock = VisaLock(refnum, kVisaNoTimeout, kVisaExclusiveLock, nullptr, nullptr, nullptr, 0); });
    std::string log;
    RunUntil([&] {
        log += m_standIn->TakeLog();
        // The first viLock is the test's own, so only a second one shows that the thread has
        // reached the library. The log is collected over the passes because each TakeLog may bring
        // just a part of it.
        return log.find("viWaitOnEvent") != log.npos && log.find("viLock", log.find("viLock") + 1) != log.npos;
    });
    ASSERT_EQ(ContextResetKQ(unit->m_execution.dataBlock, 0), kNoErr);
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(event, 1) << "the wait for an event must continue after the program was stopped";
    EXPECT_EQ(lock, 1) << "the wait for a lock must continue after the program was stopped";
    // The service request ends the wait for the event, and the unlocking below ends the wait for
    // the lock.
    Tell("ASRL1::INSTR", "SRQ 0");
    EXPECT_EQ(CallVisa(&VisaCalls::viUnlock, other), 0);
    RunUntil([&] { return event != 1 && lock != 1; });
    EXPECT_EQ(event, 0);
    EXPECT_EQ(lock, 0);
    waits.Join();
    locks.Join();
    EXPECT_EQ(CloseVisaObject(other), 0);
    RemoveUnit(unit);
}

// The check is in TearDown: the engine must come to its end with the read pending and leave
// nothing open.
TEST_F(InstrumentsRunTest, TheEngineStopsWhileAProgramReadsForEver) { (void)Hark(); }
TEST_F(InstrumentsRunTest, TheEngineStopsWhileAProgramWaitsForAnyEvent) { (void)Hark(kVisaAllEnabledEvents); }

TEST_F(InstrumentsRunTest, AReadEndsWhenAnotherClosesTheSession)
{
    Gexon* const unit = Hark();
    RefObject* refnum = nullptr;
    EXPECT_EQ(RefObjFindNoCreate(*LText("ASRL1::INSTR").h, &refnum, TDRVisaRefnum("Instr"), nullptr), kNoErr);
    EXPECT_EQ(VisaClose(refnum), kNoErr);
    // Errors are negative, so this waits for the first read that fails. The check after it tells a
    // closed session from a lost connection.
    RunUntil([=] { return Get(unit, kStatus) < 0; });
    EXPECT_EQ(Get(unit, kStatus), kVisaAborted);
    RemoveUnit(unit);
}

TEST_F(InstrumentsRunTest, AReadEndsWhenTheInstrumentIsUnplugged)
{
    Gexon* const unit = Hark();
    Tell("ASRL1::INSTR", "GONE");
    RunUntil([=] { return Get(unit, kStatus) < 0; });
    EXPECT_EQ(Get(unit, kStatus), kVisaConnectionLost);
    RemoveUnit(unit);
}

TEST_F(RunningEngine, WithoutTheVISALibraryUnitsGetAnError)
{
    Gexon* const unit = Load("hark.kq");
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    RunUntil([=] { return Get(unit, kReads) > 0 && Get(unit, kStatus) == kVisaNoLibrary; });
    // The unit goes on after the error and wouldn't end by itself, so it has to be stopped before
    // it is removed.
    EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
    RunUntil([=] { return !IsActive(unit); });
    RemoveUnit(unit);
}
