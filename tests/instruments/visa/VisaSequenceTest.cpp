// Programs open, query and close the same instruments in random order. The results are compared with a model of each instrument.
#include "core/JQExcept.h"
#include "instruments/visa/StandIn.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include <array>
#include <deque>

namespace {

struct Reading {  // a read that a clump has started, and polls from time to time
    // Must stay the same from start to end, as later polls and aborts find the read through it.
    VisaIOState state{};
    LText answer = {};
    uint32_t limit = 0;
    bool isUnderWay = false, hasEnded = false;
    std::string expected = {};  // the answer, once the read has ended
};

// A refnum and what the model believes of it. The refnum remains after closing, to be opened or
// used again. The second session of an instrument is a duplicate, which gets its refnum only when
// it is first opened.
struct Session {
    RefObject* refnum = nullptr;
    bool isOpen = false, isDuplicate = false;
    std::array<Reading, 2> readings;
};

// The model of one instrument. Both sessions share its memory, its unread answer and its queue of
// reads, so a message written through one can complete a read started through the other.
struct Instrument {
    const char* name;
    std::string memory = {}, answer = {};
    // Set by the message "GONE", and lifted once no session is open any more.
    bool isGone = false;
    std::array<Session, 2> sessions = {};
    std::deque<Reading*> waiting = {};  // in the order of their starts

    int Open() const { return int(sessions[0].isOpen) + sessions[1].isOpen; }
    // Removes up to limit characters: with a limit of 4, "SIM,5\n" yields "SIM," and leaves "5\n"
    // for the next read.
    std::string Take(uint32_t limit)
    {
        const std::string taken = answer.substr(0, limit);
        answer.erase(0, limit);
        return taken;
    }
    // The oldest read gets the first piece of the answer, and what exceeds its limit goes to the
    // next. Reads stay in the queue once the answer is used up.
    void Serve()
    {
        for (; !waiting.empty() && !answer.empty(); waiting.pop_front()) {
            waiting.front()->expected = Take(waiting.front()->limit);
            waiting.front()->hasEnded = true;
        }
    }
    // A new message discards what was left of the former answer. "KEEP abc" stores "abc" and
    // answers nothing; "KEEP?" returns it, which is no answer at all if the memory is empty.
    void Hear(const std::string& message)
    {
        answer.clear();
        if (message.starts_with("KEEP "))
            memory = message.substr(5);
        else
            answer = message == "KEEP?" ? memory : message == "*IDN?" ? "SIM,5\n" : "";
        Serve();
    }
};

}  // namespace

// Runs each random step on the real functions and on the model. Begin sets both to the same state,
// Step does one operation, Compare checks which sessions are open, and End closes the rest. An
// operation must update the model just as the call changes the instrument, or later steps fail far
// from the cause.
class VisaSequence : public VisaTest {
protected:
    void Begin();
    void Step(Sequence& sequence);
    void Compare();
    void End();

private:
    bool Expect(Instrument& instrument, Session& session, int32_t status);
    void OpenIt(Sequence& sequence, Instrument& instrument, Session& session);
    void CloseIt(Instrument& instrument, Session& session);
    void WriteTo(Sequence& sequence, Instrument& instrument, Session& session);
    void Wait(Sequence& sequence, Instrument& instrument, Session& session);
    void Start(Sequence& sequence, Instrument& instrument, Session& session, Reading& reading);
    void Poll(Instrument& instrument, Session& session, Reading& reading);
    void Abort(Instrument& instrument, Session& session, Reading& reading);
    void Forget(Instrument& instrument, Reading& reading);
    // Starting, polling, waiting and aborting are the same call with another mode. It overwrites
    // m_count.
    int32_t Read(Session& session, Reading& reading, VisaIOMode mode)
    {
        reading.state.mode = mode;
        return VisaRead(session.refnum, &reading.answer.h, reading.limit, &m_count, &reading.state, &m_types, 0);
    }
    // Sometimes lets an allocation fail. Returns true if it made the call fail; the session may have been opened before that.
    template <class Call> static bool FailsWithoutMemory(Sequence& sequence, Session& session, int32_t* status, Call call)
    {
        if (!sequence.OneIn(8)) {
            *status = call();
            return false;
        }
        // Lets up to 29 allocations succeed first, so that the failure strikes at varying depths
        // of the call.
        const auto after = int32_t(sequence.Below(30));
        sequence.Note("  no memory after " + std::to_string(after) + " allocations");
        bool hasFailed;
        {
            // The inner block ends the failures before anything else runs, so that the checks have
            // memory again.
            const FailingAllocation failing(after);
            *status = CodeOf(call);  // the table of functions for compiled code catches exceptions in the same way
            hasFailed = failing.HasFailed();
        }
        // If the call got by without the memory, or never allocated so much, it counts as a normal
        // one and the caller checks its result.
        if (!hasFailed || *status == kNoErr)
            return false;
        // How far the call got can't be predicted, so the model takes this from the refnum itself.
        session.isOpen = session.refnum && HasVisaSession(*session.refnum);
        return true;
    }
    // Needs an open session, because it goes through the record of the refnum.
    void SetTimeout(const Session& session, uint32_t timeout)
    {
        (void)CallVisa(&VisaCalls::viSetAttribute, session.refnum->visaRecord->session, uint32_t(kVisaTimeoutAttribute), timeout);
    }

    // The queues point to readings inside the instruments. A deque doesn't move its elements when
    // one is appended.
    std::deque<Instrument> m_instruments;
    uint32_t m_count = 0;
};

// Returns false if the session or the instrument is gone, so that no more can be expected. Using a closed refnum opens it, but no duplicate.
bool VisaSequence::Expect(Instrument& instrument, Session& session, int32_t status)
{
    if (!session.isOpen && !session.isDuplicate && !instrument.isGone)
        session.isOpen = true;
    if (session.isOpen && !instrument.isGone)
        return true;
    // The exact error depends on the path taken, so just a failure is required.
    EXPECT_LT(status, 0);
    return false;
}

void VisaSequence::OpenIt(Sequence& sequence, Instrument& instrument, Session& session)
{
    Session& first = instrument.sessions[0];
    if (session.isDuplicate) {
        // A duplicate is opened from the first session, so that one must be open.
        if (session.isOpen || !first.isOpen)
            return;
        sequence.Note("open a duplicate");
        RefObject* opened = nullptr;
        int32_t status;
        if (FailsWithoutMemory(sequence, session, &status, [&] { return Open(first.refnum, &opened, 1); })) {
            EXPECT_EQ(opened, nullptr);
            return;
        }
        EXPECT_EQ(status, instrument.isGone ? int32_t(kVisaConnectionLost) : 0);
        session.isOpen = !instrument.isGone;
        if (session.isOpen)
            session.refnum = opened;
        return;
    }
    sequence.Note("open");
    RefObject* opened = nullptr;
    int32_t status;
    if (FailsWithoutMemory(sequence, session, &status, [&] { return Open(session.refnum, &opened); })) {
        EXPECT_EQ(opened, nullptr);
        return;
    }
    // Opening an open refnum again succeeds even if the instrument is gone; only a new connection
    // notices the loss.
    EXPECT_EQ(status, instrument.isGone && !session.isOpen ? int32_t(kVisaConnectionLost) : 0);
    session.isOpen |= !instrument.isGone;
    EXPECT_EQ(opened, session.isOpen ? session.refnum : nullptr);
}

void VisaSequence::Forget(Instrument& instrument, Reading& reading)
{
    // Otherwise the next answer would be given in the model to a read that no longer exists, and
    // later reads would get too little.
    std::erase(instrument.waiting, &reading);
    reading.isUnderWay = reading.hasEnded = false;
}

void VisaSequence::CloseIt(Instrument& instrument, Session& session)
{
    EXPECT_EQ(VisaClose(session.refnum), session.isOpen ? 0 : int32_t(kVisaNullObject));
    session.isOpen = false;
    // While one session remains open, the instrument stays gone. After the last is closed, it can
    // be opened again.
    instrument.isGone &= instrument.Open() > 0;
    for (Reading& reading : session.readings) {
        if (!reading.isUnderWay)
            continue;
        Forget(instrument, reading);
        // Closing ends reads under way. A later poll must notice that and not stay pending for
        // ever.
        EXPECT_EQ(Read(session, reading, kVisaIOPolls), kVisaInvalidObject);
        EXPECT_EQ(reading.state.pending, 0u);
    }
}

void VisaSequence::WriteTo(Sequence& sequence, Instrument& instrument, Session& session)
{
    // Between 1 and 40 equal letters, so that answers are sometimes shorter and sometimes longer
    // than the limits of the reads, which go up to 50.
    const std::string kept = "KEEP " + std::string(1 + sequence.Below(40), char('a' + sequence.Below(26)));
    const std::string messages[] = {"*IDN?", "KEEP?", "KEEP?", kept, "GONE"};
    // "GONE" comes once in 20 messages, as little can be checked afterwards.
    const std::string& message = messages[sequence.OneIn(20) ? 4 : sequence.Below(4)];
    sequence.Note("write " + message);
    const LText text(message);
    VisaIOState state{};
    int32_t result;
    // An error can come back as the result or in the state. Both are merged, as the helper expects
    // one status.
    const auto write = [&] {
        result = VisaWrite(session.refnum, text.h, &m_count, &state, &m_types, 0);
        return result ? result : state.status;
    };
    int32_t status;
    if (FailsWithoutMemory(sequence, session, &status, write) || !Expect(instrument, session, status))
        return;
    EXPECT_EQ(status, 0);
    EXPECT_EQ(m_count, message.size());
    // Reads still waiting stay in the queue here; their next poll finds the instrument gone and
    // removes them.
    instrument.isGone = message == "GONE";
    if (instrument.isGone)
        instrument.answer.clear();
    else
        instrument.Hear(message);
}

// Reads with a wait. Only without earlier reads: otherwise it would wait for their answers, too.
void VisaSequence::Wait(Sequence& sequence, Instrument& instrument, Session& session)
{
    if (!instrument.waiting.empty())
        return;
    Reading reading{.limit = 1 + sequence.Below(50)};
    sequence.Note("read " + std::to_string(reading.limit));
    // With this short timeout, a read without an answer fails quickly instead of holding up the
    // sequence.
    if (session.isOpen)
        SetTimeout(session, 1);
    else if (!session.isDuplicate && !instrument.isGone && instrument.answer.empty())
        return;  // without an answer, it would wait for two seconds
    const int32_t result = Read(session, reading, kVisaIOWaits);
    if (!Expect(instrument, session, result ? result : reading.state.status))
        return;
    const std::string expected = instrument.Take(reading.limit);
    EXPECT_EQ(result, 0);
    // Without an answer, the read must time out; with one, however short, it must succeed.
    EXPECT_EQ(reading.state.status < 0, expected.empty());
    EXPECT_EQ(reading.answer.Str(), expected);
    EXPECT_EQ(m_count, expected.size());
}

void VisaSequence::Start(Sequence& sequence, Instrument& instrument, Session& session, Reading& reading)
{
    reading.limit = 1 + sequence.Below(50);
    // Without a timeout, a read under way ends only by an answer, an abort, a close or the loss of
    // the instrument, so the model needs no clock.
    if (session.isOpen)
        SetTimeout(session, kVisaNoTimeout);
    else
        return;
    sequence.Note("start to read " + std::to_string(reading.limit));
    // The same reading may still be under way. Starting it anew gives up its place in the queue.
    Forget(instrument, reading);
    const int32_t result = Read(session, reading, kVisaIOStarts);
    if (!Expect(instrument, session, result ? result : reading.state.status)) {
        EXPECT_EQ(reading.state.pending, 0u);
        return;
    }
    EXPECT_EQ(result, 0);
    // Even if an answer is already there, starting reports a pending read; the poll delivers the
    // text.
    EXPECT_EQ(reading.state.pending, 1u);
    reading.isUnderWay = true;
    instrument.waiting.push_back(&reading);
    // A left-over answer completes this read at once in the model, without a new message.
    instrument.Serve();
}

void VisaSequence::Poll(Instrument& instrument, Session& session, Reading& reading)
{
    const int32_t result = Read(session, reading, kVisaIOPolls);
    if (instrument.isGone || !session.isOpen) {
        EXPECT_EQ(reading.state.pending, 0u);
        if (!result && !reading.state.status) {  // the engine already had the answer, as another clump has polled since
            EXPECT_EQ(reading.answer.Str(), reading.hasEnded ? reading.expected : "nothing");
        }
        Forget(instrument, reading);
        return;
    }
    EXPECT_EQ(result, 0);
    // Polling without a started read is allowed, and reports nothing pending.
    EXPECT_EQ(reading.state.pending, reading.isUnderWay && !reading.hasEnded);
    if (reading.hasEnded) {
        EXPECT_EQ(reading.answer.Str(), reading.expected);
    }
    if (!reading.state.pending)
        Forget(instrument, reading);
}

void VisaSequence::Abort(Instrument& instrument, Session& session, Reading& reading)
{
    (void)Read(session, reading, kVisaIOAborts);
    EXPECT_EQ(reading.state.pending, 0u);
    Forget(instrument, reading);
}

void VisaSequence::Step(Sequence& sequence)
{
    Instrument& instrument = m_instruments[sequence.Below(2)];
    Session& session = instrument.sessions[sequence.Below(2)];
    Reading& reading = session.readings[sequence.Below(2)];
    sequence.Note(std::string(instrument.name) + " " + std::to_string(&session - instrument.sessions.data()) + ":");
    // Of 20 numbers, 4 open, 1 closes, 5 write, 3 read with a wait, 2 start a read, 4 poll and 1
    // aborts.
    const uint32_t operation = sequence.Below(20);
    // A duplicate that was never opened has no refnum, so opening is the one thing it can do.
    if (operation < 4 || !session.refnum)
        return OpenIt(sequence, instrument, session);
    if (operation == 4) {
        sequence.Note("close");
        return CloseIt(instrument, session);
    }
    if (operation < 10)
        return WriteTo(sequence, instrument, session);
    if (operation < 13)
        return Wait(sequence, instrument, session);
    if (operation < 15)
        return Start(sequence, instrument, session, reading);
    sequence.Note(operation < 19 ? "poll" : "abort");
    operation < 19 ? Poll(instrument, session, reading) : Abort(instrument, session, reading);
}

void VisaSequence::Compare()
{
    int open = 0;
    for (const Instrument& instrument : m_instruments)
        for (const Session& session : instrument.sessions) {
            open += session.isOpen;
            // A refnum must have a session exactly if the model says so, including after failures
            // for lack of memory.
            EXPECT_EQ(session.refnum && session.refnum->visaRecord && session.refnum->visaRecord->session, session.isOpen);
        }
    // Finds sessions that were opened in the library but that no refnum holds any more.
    EXPECT_EQ(m_standIn.OpenObjects(), open);
}

void VisaSequence::Begin()
{
    m_instruments.clear();
    for (const char* const name : {"GPIB2::5::INSTR", "ASRL1::INSTR"}) {
        Instrument& instrument = m_instruments.emplace_back(name);
        instrument.sessions[0].refnum = Refnum(name);
        instrument.sessions[1].isDuplicate = true;
        VisaIOState state{};
        // Empties the memory, which an earlier sequence may have filled, to match the new model.
        // The write opens the refnum, so it is closed again to start from a closed state.
        const LText text("KEEP ");
        EXPECT_EQ(VisaWrite(instrument.sessions[0].refnum, text.h, &m_count, &state, &m_types, 0), kNoErr);
        EXPECT_EQ(VisaClose(instrument.sessions[0].refnum), 0);
    }
}

void VisaSequence::End()
{
    for (Instrument& instrument : m_instruments)
        for (Session& session : instrument.sessions)
            if (session.refnum)
                CloseIt(instrument, session);
    EXPECT_EQ(m_standIn.OpenObjects(), 0);
    (void)m_lines.Take();  // each abort reports a line
}

TEST_F(VisaSequence, EqualsWhatUsersBelieve)
{
    const auto run = [this](Sequence& sequence) {
        Begin();
        // Stops at the first failure, since the model then no longer matches and further messages
        // would mislead.
        for (int step = 0; step < 100 && !HasFailure(); step++) {
            Step(sequence);
            Compare();
        }
        End();
    };
    Sequence first(1);
    run(first);  // makes what is kept for all later runs
    // Begins after the first run, so that what this run left for later use doesn't count as a
    // leak.
    const LeakCheck leaks;
    RunSequences(100, run);
}
