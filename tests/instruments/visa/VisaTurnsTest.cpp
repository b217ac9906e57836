/*
 * Exercises the turns that clumps take at a VISA instrument before they call it. VisaAccess grants
 * the turn to the first clump and queues the others. A release wakes the next one, which NextReady
 * returns and which then has to acquire the turn itself. Instruments on a GPIB board share the
 * queue of that board with GPIBUnitAccess, while a serial one has its own. Turns depend on the
 * refnum and its name, not on an open session.
 */
#include "exec/systems/UnitAccess.h"
#include "instruments/gpib/GPIBBoards.h"
#include "instruments/visa/StandIn.h"
#include "instruments/visa/VisaTurns.h"
#include "support/ReadyElements.h"

namespace {

// GPIB boards are set up for the lifetime of each test, since turns at GPIB instruments are turns
// at their board.
class VisaTurnsTest : public VisaTest, protected ReadyElements {
protected:
    VisaTurnsTest() { EXPECT_EQ(GPIBInit(), kNoErr); }
    ~VisaTurnsTest() override { GPIBUninit(); }
    // Passes the address of its own copy of the refnum, so the caller's pointer stays as it is.
    // The reason for a refusal is left in m_status.
    int32_t Access(RefObject* refnum, QElement* clump, UnitAccessFn fn, int32_t onlyBoards = 0)
    {
        return VisaAccess(&refnum, clump, fn, onlyBoards, &m_status);
    }

    int32_t m_status = 0;
};

}  // namespace

// The first instrument has a session of its own. The second one's board is shared by all instruments on it.
TEST_F(VisaTurnsTest, AreTakenByClumpsOfOneInstrumentOrBoard)
{
    for (const char* const name : {"ASRL1::INSTR", "GPIB2::5::INSTR"}) {
        RefObject* const refnum = Refnum(name);
        EXPECT_EQ(Access(refnum, &a, kUnitAccessAcquire), kUnitAccessGranted);
        EXPECT_EQ(Access(refnum, &b, kUnitAccessAcquire), kUnitAccessQueued);
        EXPECT_EQ(m_status, kNoErr);
        EXPECT_EQ(m_standIn.OpenObjects(), 0) << "waiting for a turn must not open the device";
        // Opening and closing the session while a clump waits must not disturb the queue.
        EXPECT_EQ(Opened(name), refnum);
        EXPECT_EQ(VisaClose(refnum), kNoErr);
        // A release returns kUnitAccessRefused also when it has worked. Its effect shows in the
        // clump that becomes ready.
        EXPECT_EQ(Access(refnum, &a, kUnitAccessRelease), kUnitAccessRefused);
        EXPECT_EQ(NextReady(), &b) << "the waiting clump has lost its place";
        EXPECT_EQ(Access(refnum, &b, kUnitAccessAcquire), kUnitAccessGranted);
        EXPECT_EQ(Access(refnum, &b, kUnitAccessRelease), kUnitAccessRefused);
    }
    // The board is taken here without VISA, and the VISA clump still has to wait for it.
    EXPECT_EQ(GPIBUnitAccess(2, &a, kUnitAccessAcquire), kUnitAccessGranted);
    EXPECT_EQ(Access(Refnum("GPIB2::5::INSTR"), &b, kUnitAccessAcquire), kUnitAccessQueued);
    EXPECT_EQ(GPIBUnitAccess(2, &a, kUnitAccessRelease), kUnitAccessRefused);
    EXPECT_EQ(NextReady(), &b);
}

// While the engine stops, turns are still passed on. A waiting clump that is never woken would keep the engine from ending.
TEST_F(VisaTurnsTest, AreGivenOnWhenNewCallsAreRefused)
{
    for (const char* const name : {"ASRL1::INSTR", "GPIB2::5::INSTR"}) {
        // The previous pass has left the engine accepting only closes, so new turns must be
        // allowed again first.
        LetCallVisa(kVisaServesAll);
        RefObject* const refnum = Refnum(name);
        EXPECT_EQ(Access(refnum, &a, kUnitAccessAcquire), kUnitAccessGranted);
        EXPECT_EQ(Access(refnum, &b, kUnitAccessAcquire), kUnitAccessQueued);
        EXPECT_EQ(Access(refnum, &c, kUnitAccessAcquire), kUnitAccessQueued);
        LetCallVisa(kVisaOnlyCloses);
        // The last clump in the queue is cancelled. It is woken at once, and the release after
        // that must wake the one still waiting.
        EXPECT_EQ(Access(refnum, &c, kUnitAccessCancel), kUnitAccessCancelled);
        EXPECT_EQ(NextReady(), &c);
        EXPECT_EQ(Access(refnum, &a, kUnitAccessRelease), kUnitAccessRefused);
        EXPECT_EQ(NextReady(), &b);
    }
}

TEST_F(VisaTurnsTest, SayWhyThereAreNone)
{
    // Only boards are asked for, and a serial instrument has none.
    EXPECT_EQ(Access(Refnum("ASRL1::INSTR"), &a, kUnitAccessAcquire, 1), kUnitAccessRefused);
    EXPECT_EQ(m_status, kNoErr) << "a device that isn't shared must cause no error";
    // The number 5 is no refnum, and VisaAccess must find that out without reading from that
    // address.
    for (RefObject* const refnum : {static_cast<RefObject*>(nullptr), reinterpret_cast<RefObject*>(5), Refnum("")}) {
        EXPECT_EQ(Access(refnum, &a, kUnitAccessAcquire), kUnitAccessRefused);
        EXPECT_EQ(m_status, kVisaInvalidObject);
    }
}

TEST_F(VisaTurnsTest, AreKnownByNameBeforeAnythingIsOpen)
{
    const LText gpib("GPIB2::5::INSTR"), serial("ASRL1::INSTR");
    RefObject* found = nullptr;
    int32_t board = 0;
    // Without a refnum the name is looked up. The call stores the refnum it found, and takes board
    // 2 from "GPIB2".
    EXPECT_EQ(VisaCallNeedsUnitAccess(nullptr, &found, gpib.h, &board, &m_types, 0), kNoErr);
    EXPECT_EQ(found, Refnum("GPIB2::5::INSTR"));
    EXPECT_EQ(board, 2);
    RefObject* duplicate = nullptr;
    EXPECT_EQ(Open(Opened("GPIB2::5::INSTR"), &duplicate, 1), kNoErr);
    EXPECT_EQ(VisaClose(duplicate), kNoErr);
    // Here the refnum is given, so the name, the types and the place for a found refnum may be
    // null.
    EXPECT_EQ(VisaCallNeedsUnitAccess(duplicate, nullptr, nullptr, &board, nullptr, 0), kNoErr);
    EXPECT_EQ(board, 2) << "a closed duplicate must have its owner's board";
    EXPECT_EQ(VisaCallNeedsUnitAccess(nullptr, &found, serial.h, &board, &m_types, 0), kNoErr);
    // A board of -1 means that the instrument isn't on a GPIB board.
    EXPECT_EQ(board, -1);
    EXPECT_EQ(VisaCallNeedsUnitAccess(nullptr, &found, nullptr, &board, &m_types, 0), kVisaInvalidObject);
}
