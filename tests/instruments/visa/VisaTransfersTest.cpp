/*
 * Exercises reads and writes through VisaRead and VisaWrite against a simulated instrument, both
 * those that wait for their end and those that are started, polled and aborted. A VisaIOState
 * links the calls of one transfer: the start sets pending and a deadline, and polls with the same
 * state follow until pending is 0 and status holds the outcome. Meanwhile the record of the refnum
 * keeps the transfer and its memory in a list, which many tests inspect. Some tests replace
 * entries of gVisaLib, so that something happens in the middle of a library call or the library
 * reports other job numbers.
 */
#include "core/JQExcept.h"
#include "core/times/Clock.h"
#include "exec/systems/QElement.h"
#include "instruments/visa/StandIn.h"
#include "instruments/visa/VisaCommands.h"
#include "platform/Clock.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/HeldClock.h"
#include "support/LeakCheck.h"
#include <atomic>
#include <functional>
#include <gmock/gmock.h>
#include <utility>

using testing::HasSubstr;
using testing::Not;

namespace {

class VisaTransfersTest : public VisaTest {
protected:
    // The state is new and local and the count is checked right after the call, so the write must
    // be complete on return. It returns the status of the transfer, while an error of the call
    // itself fails the test here.
    int32_t Write(std::string_view text, RefObject* refnum = nullptr)
    {
        VisaIOState state{};
        uint32_t count = 0;
        LText data(text);
        EXPECT_EQ(VisaWrite(refnum ? refnum : m_refnum, data.h, &count, &state, &m_types, 0), kNoErr);
        // A failed write must report 0 bytes, a successful one the whole text, which is 5 for
        // "*IDN?".
        EXPECT_EQ(count, state.status ? 0 : text.size());
        return state.status;
    }
    // Sets only the mode and leaves pending and deadline as the last call left them, so passing
    // the same state again continues the transfer. The returned code tells whether the call
    // worked. How the transfer ended is in state->status, so callers have to check both.
    int32_t Read(LText* answer, VisaIOState* state, VisaIOMode mode, uint32_t limit = 100)
    {
        state->mode = mode;
        return VisaRead(m_refnum, &answer->h, limit, &m_count, state, &m_types, 0);
    }
    // Ends at the first error or when nothing is pending. If the state isn't pending at the start,
    // it returns kNoErr without calling VisaRead.
    int32_t PollToEnd(LText* answer, VisaIOState* state)
    {
        int32_t result = kNoErr;
        while (!result && state->pending) {
            ThSleep(1);
            result = Read(answer, state, kVisaIOPolls);
        }
        return result;
    }

    // Tests may use this without opening it, as the first write or started read opens the session.
    // After VisaClose the next write opens a new one.
    RefObject* const m_refnum = Refnum("GPIB2::5::INSTR");
    uint32_t m_count = 0;
};

}  // namespace

TEST_F(VisaTransfersTest, WaitForTheAnswer)
{
    // The old text shows that a read replaces what the handle held, both when it succeeds and when
    // it fails.
    LText answer("something else");
    VisaIOState state{};
    EXPECT_EQ(Write("*IDN?"), 0);
    EXPECT_EQ(Read(&answer, &state, kVisaIOWaits), kNoErr);
    EXPECT_EQ(state.status, 0);
    EXPECT_EQ(m_count, 6u);
    EXPECT_EQ(answer.Str(), "SIM,5\n");
    EXPECT_TRUE(answer.IsTight());
    // TIME sets the timeout of the session. No question follows it, so there is no answer, and the
    // read has to give up after 1 ms.
    EXPECT_EQ(Write("TIME 1"), 0);
    EXPECT_EQ(Read(&answer, &state, kVisaIOWaits), kNoErr);
    EXPECT_EQ(state.status, kVisaTimeout);
    // After a timeout the handle must be null, so that the program can't take the previous answer
    // for a new one.
    EXPECT_EQ(answer.h, nullptr);
    // This limit is 0xFFFFFFFC, so adding only 4 more bytes would wrap a 32-bit size to 0. The
    // read must fail with a memory error and not continue with a tiny buffer.
    EXPECT_EQ(Read(&answer, &state, kVisaIOWaits, UINT32_MAX - 3), kMemErr);
}

// Stopping another program ends this call in the library, and the engine repeats it. The repeated call must not get the whole timeout again.
TEST_F(VisaTransfersTest, HaveTheirTimeOnce)
{
    // The loop below interrupts the read about once per millisecond. If each repetition got the
    // full 100 ms again, the read would never time out and this test would not end.
    EXPECT_EQ(Write("TIME 100"), 0);
    QElement stopped{}, other{};
    stopped.isBeingStopped = 1;
    // The list belongs to a record that the engine also uses from other threads, so it is replaced
    // with gRefObjMutex held.
    const auto setWaiting = [this](std::vector<VisaWaitingClump> waiting) {
        const ThMutexHolder hold(gRefObjMutex);
        m_refnum->visaRecord->waiting = std::move(waiting);
    };
    // One waiting clump is being stopped, which is the reason to end the library call. The other
    // isn't, so its read has to go on for the rest of its time.
    setWaiting({{&stopped}, {&other}});
    std::atomic<bool> isOver = false;
    EngineThread reader([&] {
        VisaIOState state{};
        LText answer;
        EXPECT_EQ(Read(&answer, &state, kVisaIOWaits), kNoErr);
        EXPECT_EQ(state.status, kVisaTimeout);
        isOver = true;
    });
    for (; !isOver; ThSleep(1))
        VisaEndCallsForResets();
    reader.Join();
    // The list holds pointers to the two local elements, so it must be empty before they go out of
    // scope.
    setWaiting({});
}

// Compiled code passes either the string's handle or the address of the handle.
TEST_F(VisaTransfersTest, WriteAStringOrWhatLiesAtItsPlace)
{
    LText text("KEEP both"), answer;
    VisaIOState state{};
    uint32_t count = 0;
    // Both forms arrive as a void pointer, and VisaWrite has to tell them apart itself. Each must
    // send the same 9 bytes.
    for (void* const data : {static_cast<void*>(text.h), static_cast<void*>(&text.h)}) {
        EXPECT_EQ(VisaWrite(m_refnum, data, &count, &state, &m_types, 0), kNoErr);
        EXPECT_EQ(count, 9u);
        // Taking the log also empties it, so the second pass can't succeed with the line of the
        // first.
        EXPECT_THAT(m_standIn.TakeLog(), HasSubstr("KEEP both, 9)\n"));
    }
    // A null pointer counts as an empty string: the call succeeds and writes 0 bytes.
    EXPECT_EQ(VisaWrite(m_refnum, nullptr, &count, &state, &m_types, 0), kNoErr);
    EXPECT_EQ(count, 0u);
}

TEST_F(VisaTransfersTest, GoOnWithoutTheirClump)
{
    LText answer("something else");
    VisaIOState state{};
    // With the clock held, the deadline can be compared exactly with MilliSecs() + 2000, and the
    // polls below can't run into it.
    const HeldClock clock;
    // The answer comes late, so the read is still pending when the start returns.
    EXPECT_EQ(Write("LATE 50"), 0);
    EXPECT_EQ(Write("*IDN?"), 0);
    EXPECT_EQ(Read(&answer, &state, kVisaIOStarts), kNoErr);
    const uint32_t deadline = MilliSecs() + 2000;
    EXPECT_EQ(state.pending, 1u);
    EXPECT_EQ(state.deadline, deadline);
    // While the read is pending, the program sees an empty string with a valid handle, and neither
    // its old text nor a part of the answer.
    EXPECT_EQ(answer.Str(), "");
    EXPECT_NE(answer.h, nullptr);
    while (state.pending)
        EXPECT_EQ(Read(&answer, &state, kVisaIOPolls), kNoErr);
    EXPECT_EQ(state.status, 0);
    // Polls must leave the deadline as the start has set it. Otherwise a program that polls often
    // would postpone its own timeout.
    EXPECT_EQ(state.deadline, deadline);
    EXPECT_EQ(m_count, 6u);
    EXPECT_EQ(answer.Str(), "SIM,5\n");
    EXPECT_TRUE(answer.IsTight());
    // Once the clump has received the end, the record must no longer keep the transfer.
    EXPECT_TRUE(m_refnum->visaRecord->transfers.empty());
}

TEST_F(VisaTransfersTest, EndWithTheirDeadline)
{
    LText answer;
    VisaIOState state{};
    const HeldClock clock;
    // Nothing was asked, so only the deadline can end this read.
    EXPECT_EQ(Read(&answer, &state, kVisaIOStarts), kNoErr);
    EXPECT_EQ(Read(&answer, &state, kVisaIOPolls), kNoErr);
    EXPECT_EQ(state.pending, 1u);
    // Moves the clock exactly onto the deadline, not beyond it. The moment of the deadline itself
    // already counts as past.
    AdvanceClock(2000);
    EXPECT_EQ(Read(&answer, &state, kVisaIOPolls), kNoErr);
    EXPECT_EQ(state.pending, 0u);
    EXPECT_EQ(state.status, kVisaTimeout);
    EXPECT_EQ(answer.h, nullptr);
    // The engine ends the transfer itself here and leaves a line in the debug log.
    EXPECT_THAT(m_lines.Take(), testing::Contains(DebugLine{0, "VISA: Async timeout forced"}));
    EXPECT_TRUE(m_refnum->visaRecord->transfers.empty());
}

TEST_F(VisaTransfersTest, OfOneSessionKeepApart)
{
    LText answer, text("KEEP x");
    VisaIOState reading{}, writing{.status = 0, .mode = kVisaIOStarts, .pending = 0, .deadline = 0};
    // As an unsigned number -1 is the largest one, which means "no timeout". The start must pass
    // it on as kVisaNoTimeout and not add it to the current time.
    EXPECT_EQ(Write("TIME -1"), 0);
    EXPECT_EQ(Read(&answer, &reading, kVisaIOStarts), kNoErr);
    EXPECT_EQ(reading.deadline, kVisaNoTimeout);
    uint32_t written = 0;
    // Starts while the read is still pending, so two transfers of one session are under way.
    EXPECT_EQ(VisaWrite(m_refnum, text.h, &written, &writing, &m_types, 0), kNoErr);
    EXPECT_EQ(Read(&answer, &reading, kVisaIOPolls), kNoErr) << "polling the read must also accept the end of the write";
    EXPECT_EQ(reading.pending, 1u);
    // The end of the write was already received by the poll of the read. It must have been kept
    // for the write, whose first poll now finds it with the count of 6 bytes.
    writing.mode = kVisaIOPolls;
    EXPECT_EQ(VisaWrite(m_refnum, text.h, &written, &writing, &m_types, 0), kNoErr);
    EXPECT_EQ(writing.pending, 0u);
    EXPECT_EQ(written, 6u);
    // KEEP? makes the instrument answer with the text that KEEP stored, here "x". Only now does
    // the read have something to receive.
    EXPECT_EQ(Write("KEEP?"), 0);
    EXPECT_EQ(PollToEnd(&answer, &reading), kNoErr);
    EXPECT_EQ(answer.Str(), "x");
}

TEST_F(VisaTransfersTest, GetTheirOwnEndsInAnyOrder)
{
    constexpr VisaIOState kStart{.status = 0, .mode = kVisaIOStarts, .pending = 0, .deadline = 0};
    VisaIOState states[3] = {kStart, kStart, kStart};
    // The lengths are 6, 7 and 8, so the count alone shows whose end a poll has received.
    const LText texts[3] = {{"KEEP a"}, {"KEEP bc"}, {"KEEP def"}};
    uint32_t count = 0;
    for (int i = 0; i < 3; i++)
        EXPECT_EQ(VisaWrite(m_refnum, texts[i].h, &count, &states[i], &m_types, 0), kNoErr);
    // The second write is polled first and must report 7 bytes, then the third 8 and the first 6.
    // Ends that belong to other writes have to be kept until those are polled.
    for (const int i : {1, 2, 0}) {
        states[i].mode = kVisaIOPolls;
        EXPECT_EQ(VisaWrite(m_refnum, texts[i].h, &count, &states[i], &m_types, 0), kNoErr);
        EXPECT_EQ(states[i].pending, 0u);
        EXPECT_EQ(count, 6u + i);
    }
}

// The library may write into the memory of a transfer at any time. So that must not be the memory of a program that has ended.
TEST_F(VisaTransfersTest, ThatCannotBeEndedHurtNobody)
{
    VisaIOState state{};
    {
        // This handle is gone at the end of the block, while the library still has the read. The
        // library must therefore have been given memory of the transfer and not of this answer.
        LText answer;
        EXPECT_EQ(Write("DEAF 600000"), 0);
        EXPECT_EQ(Read(&answer, &state, kVisaIOStarts), kNoErr);
        EXPECT_EQ(Read(&answer, &state, kVisaIOAborts), kNoErr);
        // For the program the transfer is over, without an error. The record still lists it,
        // because its memory can be released only after the library has reported the end.
        EXPECT_EQ(state.status, 0);
        EXPECT_EQ(state.pending, 0u);
        EXPECT_EQ(m_refnum->visaRecord->transfers.size(), 1u);
    }
    LText answer;
    // The new read runs on the same session as the abandoned one. The delay makes it pending for a
    // while, so the two overlap.
    EXPECT_EQ(Write("LATE 300"), 0);
    EXPECT_EQ(Write("*IDN?"), 0);
    EXPECT_EQ(Read(&answer, &state, kVisaIOStarts), kNoErr);
    EXPECT_EQ(PollToEnd(&answer, &state), kNoErr);
    EXPECT_EQ(answer.Str(), "SIM,5\n") << "the program must receive its own answer";
    EXPECT_EQ(Write("HEAR"), 0);
    // After HEAR transfers can be ended again. Each start and abort gives the engine another
    // chance to receive outstanding ends, until the record lists none.
    while (!m_refnum->visaRecord->transfers.empty()) {
        EXPECT_EQ(Read(&answer, &state, kVisaIOStarts), kNoErr);
        EXPECT_EQ(Read(&answer, &state, kVisaIOAborts), kNoErr);
    }
}

TEST_F(VisaTransfersTest, WithoutASessionAreOver)
{
    LText answer;
    VisaIOState state{};
    EXPECT_EQ(Read(&answer, &state, kVisaIOStarts), kNoErr);
    // Closing takes the session away from a pending read. The next poll reports kVisaInvalidObject
    // for the call and kVisaAborted for the transfer.
    EXPECT_EQ(VisaClose(m_refnum), kNoErr);
    EXPECT_EQ(Read(&answer, &state, kVisaIOPolls), kVisaInvalidObject);
    EXPECT_EQ(state.status, kVisaAborted);
    EXPECT_EQ(state.pending, 0u);
    // Set by hand, as if the program still believed in its transfer. An abort then clears pending
    // and leaves status 0, since the wanted result is already reached.
    state.pending = 1;
    EXPECT_EQ(Read(&answer, &state, kVisaIOAborts), kVisaInvalidObject);
    EXPECT_EQ(state.status, 0);
    EXPECT_EQ(state.pending, 0u);
    EXPECT_EQ(m_standIn.OpenObjects(), 0) << "asking for the state must not open a session";
    // This state has no deadline, so time can't end the transfer. The call without a refnum must
    // clear pending by itself.
    state = {.status = 0, .mode = kVisaIOPolls, .pending = 1, .deadline = kVisaNoTimeout};
    EXPECT_EQ(VisaRead(nullptr, &answer.h, 100, &m_count, &state, &m_types, 0), kVisaInvalidObject);
    EXPECT_EQ(state.pending, 0u) << "a stopped program's transfer must not remain pending for another refnum";
}

// A clump without a transfer of its own must neither take nor end the transfers of others.
TEST_F(VisaTransfersTest, BelongToTheirClumps)
{
    LText answer, none;
    // No transfer was started with the second state. Polling with it must report kVisaAborted,
    // although an answer for the other read may have arrived.
    VisaIOState state{}, idle{};
    EXPECT_EQ(Read(&answer, &state, kVisaIOStarts), kNoErr);
    EXPECT_EQ(Write("*IDN?"), 0);
    EXPECT_EQ(Read(&none, &idle, kVisaIOPolls), kNoErr);
    EXPECT_EQ(idle.status, kVisaAborted);
    EXPECT_EQ(none.h, nullptr);
    // This abort must not reach the read of the other state, which still has to get its whole
    // answer below.
    EXPECT_EQ(Read(&none, &idle, kVisaIOAborts), kNoErr);
    EXPECT_EQ(PollToEnd(&answer, &state), kNoErr);
    EXPECT_EQ(answer.Str(), "SIM,5\n");
}

TEST_F(VisaTransfersTest, KeepTheirMemoryWhenTheRefnumGoes)
{
    LText answer;
    VisaIOState state{};
    EXPECT_EQ(Read(&answer, &state, kVisaIOStarts), kNoErr);
    // Both values are copied now, because the record can't be reached through the refnum after
    // VForgetRecord.
    const LStrHandle data = m_refnum->visaRecord->transfers.front()->data;
    const uint32_t session = m_refnum->visaRecord->session;
    {
        // VForgetRecord is called with gRefObjMutex held.
        const ThMutexHolder hold(gRefObjMutex);
        VForgetRecord(m_refnum);
    }
    EXPECT_EQ(DSCheckHandle(data), kNoErr) << "the memory was released while the library still reads into it";
    // The refnum no longer leads to the session, so the test closes it by its number.
    EXPECT_EQ(CloseVisaObject(session), 0);
}

// -- What libraries may do while they start a transfer

static std::function<void()> gMeanwhile;
// Takes the function out before calling it, so it runs once, and library calls made inside it
// don't call it again. The function may also set gMeanwhile anew for the next library call.
// Without a function nothing happens.
static void Meanwhile()
{
    if (const auto meanwhile = std::exchange(gMeanwhile, nullptr))
        meanwhile();
}

TEST_F(VisaTransfersTest, DoNotBeginOnASessionThatIsClosedMeanwhile)
{
    // The device is opened before the entry is replaced, so the close happens while the read
    // starts and not while the session is opened.
    EXPECT_NE(Opened("GPIB2::5::INSTR"), nullptr);
    const OtherCalls calls;
    gMeanwhile = [this] { EXPECT_EQ(VisaClose(m_refnum), kNoErr); };
    gVisaLib.viEnableEvent = [](uint32_t session, uint32_t type, uint16_t mechanism, uint32_t context) {
        const int32_t status = OtherCalls::standIn.viEnableEvent(session, type, mechanism, context);
        Meanwhile();
        return status;
    };
    LText answer("something else");
    VisaIOState state{};
    // The call itself succeeds and the error is in the status. The read must notice after enabling
    // events that its session is gone.
    EXPECT_EQ(Read(&answer, &state, kVisaIOStarts), kNoErr);
    EXPECT_EQ(state.pending, 0u);
    EXPECT_EQ(state.status, kVisaInvalidObject) << "the error was reported as an empty answer";
    EXPECT_EQ(answer.h, nullptr);
}

// While a transfer is being started and has no number yet, another clump polls for its own answer and receives the end of that transfer.
TEST_F(VisaTransfersTest, MayEndBeforeTheirNumberIsKnown)
{
    LText answer, second, text("KEEP x");
    VisaIOState reading{}, readingToo{}, writing{.status = 0, .mode = kVisaIOStarts, .pending = 0, .deadline = 0};
    uint32_t written = 0;
    EXPECT_EQ(Read(&answer, &reading, kVisaIOStarts), kNoErr);
    const OtherCalls calls;
    gVisaLib.viReadAsync = [](uint32_t session, uint8_t* data, uint32_t size, uint32_t* job) {
        const int32_t status = OtherCalls::standIn.viReadAsync(session, data, size, job);
        Meanwhile();
        return status;
    };
    gVisaLib.viWriteAsync = [](uint32_t session, const uint8_t* data, uint32_t size, uint32_t* job) {
        const int32_t status = OtherCalls::standIn.viWriteAsync(session, data, size, job);
        Meanwhile();
        return status;
    };
    // Two starts are nested here. Inside the start of the second read, the write is started.
    // Inside the start of the write, the first read is polled and can receive the end of the
    // write, while neither new transfer has its number yet.
    gMeanwhile = [&] {
        gMeanwhile = [&] { EXPECT_EQ(Read(&answer, &reading, kVisaIOPolls), kNoErr); };
        EXPECT_EQ(VisaWrite(m_refnum, text.h, &written, &writing, &m_types, 0), kNoErr);
    };
    EXPECT_EQ(Read(&second, &readingToo, kVisaIOStarts), kNoErr);
    writing.mode = kVisaIOPolls;
    // The early end must have been kept and given to the write once its number was known, and not
    // to the second read, which had no number either.
    EXPECT_EQ(VisaWrite(m_refnum, text.h, &written, &writing, &m_types, 0), kNoErr);
    EXPECT_EQ(writing.pending, 0u);
    EXPECT_EQ(written, 6u);
    EXPECT_EQ(Read(&second, &readingToo, kVisaIOPolls), kNoErr);
    EXPECT_EQ(readingToo.pending, 1u) << "the read must still wait, as there is no answer yet";
}

// The library may reuse a transfer's number once it has reported the end, even before the clump has polled for it.
TEST_F(VisaTransfersTest, MayGetANumberAgain)
{
    // The writes have 6 and 8 bytes, so the counts tell them apart although they share a job
    // number.
    LText answer, text("KEEP x"), longer("KEEP xyz");
    constexpr VisaIOState kStart{.status = 0, .mode = kVisaIOStarts, .pending = 0, .deadline = 0};
    VisaIOState reading{}, first = kStart, next = kStart;
    uint32_t written = 0;
    EXPECT_EQ(Read(&answer, &reading, kVisaIOStarts), kNoErr);
    // Static, because the lambdas below capture nothing.
    static uint32_t readJob;
    readJob = m_refnum->visaRecord->transfers.front()->job;
    const OtherCalls calls;
    gVisaLib.viWriteAsync = [](uint32_t session, const uint8_t* data, uint32_t size, uint32_t* job) {
        const int32_t status = OtherCalls::standIn.viWriteAsync(session, data, size, job);
        *job = readJob + 1;
        return status;
    };
    // Changes the reported numbers in the same way: each job other than the read becomes readJob +
    // 1. The value is read as a number only if the job was asked for, as other attributes may have
    // another type.
    gVisaLib.viGetAttribute = [](uint32_t object, uint32_t attribute, void* value) {
        const int32_t status = OtherCalls::standIn.viGetAttribute(object, attribute, value);
        if (auto* const job = static_cast<uint32_t*>(value); attribute == kVisaJob && *job != readJob)
            *job = readJob + 1;
        return status;
    };
    EXPECT_EQ(VisaWrite(m_refnum, text.h, &written, &first, &m_types, 0), kNoErr);
    // This poll receives the end of the first write, which makes its number free. The next write
    // then gets the same number while the first hasn't been polled.
    EXPECT_EQ(Read(&answer, &reading, kVisaIOPolls), kNoErr);
    EXPECT_EQ(VisaWrite(m_refnum, longer.h, &written, &next, &m_types, 0), kNoErr);
    first.mode = next.mode = kVisaIOPolls;
    // The newer write is polled first. It must get its own 8 bytes, and the older one must still
    // find its 6.
    EXPECT_EQ(VisaWrite(m_refnum, longer.h, &written, &next, &m_types, 0), kNoErr);
    EXPECT_EQ(next.pending, 0u);
    EXPECT_EQ(written, 8u);
    EXPECT_EQ(VisaWrite(m_refnum, text.h, &written, &first, &m_types, 0), kNoErr);
    EXPECT_EQ(written, 6u);
}

// Some libraries don't say which transfer has ended. Then the memory of each must stay until all have ended.
TEST_F(VisaTransfersTest, KeepTheirMemoryWhileNobodyKnowsWhoseEndItWas)
{
    LText answer, text("KEEP x");
    VisaIOState reading{}, writing{.status = 0, .mode = kVisaIOStarts, .pending = 0, .deadline = 0};
    uint32_t written = 0;
    const OtherCalls calls;
    // With 0 as the number of each ended job, the engine can't match an end to a transfer.
    gVisaLib.viGetAttribute = [](uint32_t object, uint32_t attribute, void* value) {
        const int32_t status = OtherCalls::standIn.viGetAttribute(object, attribute, value);
        if (attribute == kVisaJob)
            *static_cast<uint32_t*>(value) = 0;
        return status;
    };
    EXPECT_EQ(Read(&answer, &reading, kVisaIOStarts), kNoErr);
    const LStrHandle memory = m_refnum->visaRecord->transfers.front()->data;
    EXPECT_EQ(VisaWrite(m_refnum, text.h, &written, &writing, &m_types, 0), kNoErr);
    EXPECT_EQ(PollToEnd(&answer, &reading), kNoErr);  // receives the end of the write
    // The answer must not be the memory that the library still reads into.
    EXPECT_NE(answer.h, memory);
    EXPECT_EQ(DSCheckHandle(memory), kNoErr) << "the memory was released while the library still reads into it";
    // Gives the library's read something to receive, so it can end as well. The polls of the write
    // then collect the remaining end.
    EXPECT_EQ(Write("*IDN?"), 0);
    for (writing.mode = kVisaIOPolls; writing.pending;)
        EXPECT_EQ(VisaWrite(m_refnum, text.h, &written, &writing, &m_types, 0), kNoErr);
    EXPECT_NE(DSCheckHandle(memory), kNoErr) << "the memory must be released once both transfers have ended";
    EXPECT_TRUE(m_refnum->visaRecord->transfers.empty());
}

TEST_F(VisaTransfersTest, EndWhenTheInstrumentIsUnplugged)
{
    LText answer;
    VisaIOState state{};
    EXPECT_EQ(Read(&answer, &state, kVisaIOStarts), kNoErr);
    EXPECT_EQ(Write("GONE"), 0);
    // The loss must show at once in the status. The clock hasn't reached the deadline, and the
    // call itself succeeds.
    EXPECT_EQ(Read(&answer, &state, kVisaIOPolls), kNoErr);
    EXPECT_EQ(state.status, kVisaConnectionLost);
    EXPECT_EQ(state.pending, 0u);
    EXPECT_EQ(Write("*IDN?"), kVisaConnectionLost);
    // The old session stays lost, as the write above shows. Only closing it lets the next write
    // open a new one.
    EXPECT_EQ(VisaClose(m_refnum), kNoErr);
    EXPECT_EQ(Write("*IDN?"), 0);
}

// At the time now, a timeout must give this deadline. The last member tells whether it has passed
// at that same moment. All times are 32-bit milliseconds that wrap around.
struct DeadlineCase {
    uint32_t now, timeout, deadline;
    bool hasPassed;
};
TEST(VisaDeadlines, NeverMeanSomethingElse)
{
    const HeldClock clock;
    // In the fourth case 0xFFFFFFF0 + 32 wraps to 0x10 and must still lie in the future. In the
    // fifth the timeout is cut to 0x7FFFFFFF, and 5 + 0x7FFFFFFF is 0x80000004.
    const DeadlineCase cases[] = {
        {0x10000, 2000, 0x107D0, false},
        {0x10000, kVisaNoTimeout, kVisaNoTimeout, false},
        {0xFFFFFFF0, 15, 0xFFFFFFFE, false},  // one less, as the largest number means "no timeout"
        {0xFFFFFFF0, 32, 0x10, false},
        {5, 0xF0000000, 0x80000004, false},  // later deadlines would count as past
        {5, 0, 5, true},
    };
    for (const DeadlineCase& c : cases) {
        // The unsigned difference wraps, so the clock also gets to a smaller number: from
        // 0xFFFFFFF0 it reaches 5 by advancing 0x15.
        AdvanceClock(c.now - MilliSecs());
        EXPECT_EQ(VisaDeadline(c.timeout), c.deadline);
        EXPECT_EQ(VisaDeadlineHasPassed(c.deadline), c.hasPassed);
    }
}

// Exceptions become errors of the program's call, and nothing is left behind.
TEST_F(VisaTransfersTest, FailWithoutMemoryAndLeaveNothing)
{
    const LText question("*IDN?");
    // Opens, writes, reads and closes once, and returns whether all of it worked. Its checks must
    // hold for success as well as for a failure at any step.
    const auto askOnce = [&] {
        LText answer;
        VisaIOState writing{}, reading{};
        RefObject* opened = nullptr;
        uint32_t count = 0;
        int32_t err = CodeOf([&] { return Open(m_refnum, &opened); });
        EXPECT_EQ(opened != nullptr, !err);
        EXPECT_EQ(m_standIn.OpenObjects(), opened != nullptr);
        // The first error is kept and skips the steps after it, but the close below runs in each
        // case.
        err = err ? err : CodeOf([&] { return VisaWrite(m_refnum, question.h, &count, &writing, &m_types, 0); });
        err = err ? err : CodeOf([&] { return Read(&answer, &reading, kVisaIOStarts); });
        while (!err && reading.pending) {
            ThSleep(1);
            err = CodeOf([&] { return Read(&answer, &reading, kVisaIOPolls); });
        }
        EXPECT_EQ(answer.Str(), err || reading.status ? "" : "SIM,5\n");
        err = err ? err : reading.status;
        // If nothing was opened, the close must say so with kVisaNullObject. After a successful
        // open it must work, even if the write or read has failed.
        EXPECT_EQ(CodeOf([&] { return VisaClose(m_refnum); }), opened ? kNoErr : int32_t(kVisaNullObject));
        EXPECT_EQ(m_standIn.OpenObjects(), 0);
        return !err;
    };
    // One run without failures comes first, so that memory which is allocated once and then kept
    // doesn't count as a leak.
    EXPECT_TRUE(askOnce());
    const LeakCheck leaks(0);
    ForEachFailingAllocation(askOnce);
}

// The engine refuses these calls without calling the library.
TEST_F(VisaTransfersTest, LeaveOtherBuffersAlone)
{
    uint32_t count = 0;
    // This flush is accepted. Its log is thrown away, so the empty log at the end speaks only for
    // the three refused calls.
    EXPECT_EQ(VisaFlush(m_refnum, 16, &m_types, 0), 0);
    (void)m_standIn.TakeLog();
    EXPECT_EQ(VisaFlush(m_refnum, 1, &m_types, 0), kVisaInvalidMask);
    EXPECT_EQ(VisaSetBuf(m_refnum, 0x42, 5, &m_types, 0), kVisaInvalidMask);
    EXPECT_EQ(VisaGpibCommand(m_refnum, nullptr, &count, &m_types, 0), kArgErr);
    EXPECT_EQ(m_standIn.TakeLog(), "");
}
