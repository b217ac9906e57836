/*
 * Checks the calls of subroutines, whose callers learn at the entrance whether they are in, have
 * to wait or only leave their inputs. The caller is a bare element whose parameter table holds the
 * options of the call, so a test changes them through m_call. Entrance and exit come in pairs, and
 * the exit gives back the caller that goes on. Some tests let a second thread work on the
 * subroutine's values between the calls, and others cover stops, memory given back on the main
 * thread and the panel options.
 */
#include "components/IJQMain.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/calls/SubrCalls.h"
#include "exec/panel/OwnValues.h"
#include "support/RunningExec.h"
#include "support/TestKQ.h"
#include "support/TimeLimit.h"
#include <atomic>
#include <thread>

namespace {

class Subroutine : public testing::Test {
protected:
    Subroutine()
    {
        // The unit has to be a subroutine before it is made ready, as the header is built from it
        // at that moment.
        m_unit.isSubroutine = true;
        m_header = m_unit.MakeReady();
        m_caller.dataSpace = m_callingUnit.MakeReady();
        m_caller.index = kQEFirstClump;
        m_caller.paramTable = &m_call;
    }

    RunningExec m_exec;
    TestKQ m_unit, m_callingUnit;
    DSHeader* m_header;
    KQParamTable m_call{};
    QElement m_caller{};
};

// Keeps what is posted to the main thread.
struct MainThread : IJQMain {
    MainThread() { Component<IJQMain>::Provide(this); }
    ~MainThread() { Component<IJQMain>::Provide(nullptr); }
    MgErr WPostUserProc(const PostedCall& call) override
    {
        // Only the last posted call is kept. Nothing happens until the test calls Run, so it can
        // look at the state in between.
        posted = call;
        return kNoErr;
    }
    void Run() const { posted.proc(posted.args[0], posted.args[1], posted.args[2], posted.args[3]); }

    PostedCall posted{};
};

}  // namespace

TEST_F(Subroutine, ABusyOneTakesInputsWhereTheCallAsksForIt)
{
    EXPECT_EQ(SubrKQEntrance(&m_caller, &m_header->entry), kSubrEntered);
    // The copy shares the parameter table with the first caller, so the flags set below count for
    // both.
    QElement other = m_caller;
    EXPECT_EQ(SubrKQEntrance(&other, &m_header->entry), kSubrWaits);
    EXPECT_EQ(other.state, kQESubroutineBusy);
    m_call.flags = 0x04000000;
    // With this flag a busy subroutine takes the inputs and lets the caller go on, so its state
    // returns to idle. Once the subroutine is free, the same flag does not prevent a normal
    // entrance.
    EXPECT_EQ(SubrKQEntrance(&other, &m_header->entry), kSubrInputsCopied);
    EXPECT_EQ(other.state, kQEIdle);
    EXPECT_EQ(SubrKQExit(&m_header->entry), &m_caller);
    EXPECT_EQ(SubrKQEntrance(&other, &m_header->entry), kSubrEntered);
    EXPECT_EQ(other.state, kQEIdle);
    EXPECT_EQ(SubrKQExit(&m_header->entry), &other);
}

// Another thread only reads or writes the subroutine's values. A caller waits for it briefly: it must neither sleep nor skip the call.
TEST_F(Subroutine, ACallerWaitsForWhoOnlyWorksOnItsValues)
{
    constexpr int kRounds = 2000;
    std::atomic<bool> ends = false;
    std::thread visitor([&] {
        while (!ends)
            const OwnValues own(m_header);
    });
    for (int i = 0; i < kRounds; i++) {
        // Even rounds would show a caller that sleeps, and odd rounds one that only leaves its
        // inputs and skips the call.
        m_call.flags = i % 2 ? 0x04000000 : 0;
        ASSERT_EQ(SubrKQEntrance(&m_caller, &m_header->entry), kSubrEntered) << i;
        EXPECT_EQ(SubrKQExit(&m_header->entry), &m_caller);
    }
    ends = true;
    visitor.join();
}

// The subroutine is reserved by its only caller, perhaps for months. Other threads must still get at its values between the calls.
TEST_F(Subroutine, ThatIsOneCallersOwnLetsOthersWorkOnItsValues)
{
    m_header->subKQCallClass = kCallReentrantSubroutine;
    m_header->reservationCount = 1;
    std::atomic<bool> isInside = false, ends = false;
    std::atomic<int> visits = 0;
    std::thread visitor([&] {
        while (!ends)
            if (const OwnValues own(m_header); own.AreAtRest()) {
                EXPECT_FALSE(isInside);
                visits++;
            }
    });
    // The loop ends after 100 visits or when the time limit is reached, and the final check tells
    // the two apart.
    for (LongWait wait; visits < 100 && wait.GoesOn();) {
        ASSERT_EQ(AcquireDSStaticProc(m_header, &m_caller, 0, kCallReentrantSubroutine), m_header);
        isInside = true;
        // Yielding here invites the visitor to come in at the wrong time, and the later yield
        // gives it a chance at the right time.
        std::this_thread::yield();
        isInside = false;
        EXPECT_EQ(SubroutineKQReleaseDSStaticProc(m_header, &m_caller), 0);
        std::this_thread::yield();
    }
    ends = true;
    visitor.join();
    EXPECT_GE(visits, 100);
}

// A caller that still counted as waiting after its reset would sleep at each of its yield points.
TEST_F(Subroutine, ACallerThatIsResetWaitsNoLonger)
{
    EXPECT_EQ(SubrKQEntrance(&m_caller, &m_header->entry), kSubrEntered);
    EXPECT_EQ(SubrKQExit(&m_header->entry), &m_caller);
    *m_header->entry.busy = 1;
    EXPECT_EQ(AcquireDSStaticProc(m_header, &m_caller, 0, kCallSerialSubroutine), reinterpret_cast<DSHeader*>(kCalleeBusy));
    m_caller.isBeingStopped = 1;
    EXPECT_EQ(AcquireDSStaticProc(m_header, &m_caller, 0, kCallSerialSubroutine), reinterpret_cast<DSHeader*>(kCallerMayNot));
    EXPECT_EQ(m_caller.state, kQEIdle);
}

TEST_F(Subroutine, ACallerThatWasStoppedMeanwhileStaysSuspended)
{
    EXPECT_EQ(SubrKQEntrance(&m_caller, &m_header->entry), kSubrEntered);
    EXPECT_EQ(GetCurrentECTX()->subroutineCaller, &m_caller);
    // The state is changed while the call is under way. The exit then returns no caller and
    // suspends the clump, but it still frees the subroutine and clears the context's link.
    m_caller.state = kQEEndsWithCall;
    EXPECT_EQ(SubrKQExit(&m_header->entry), nullptr);
    EXPECT_EQ(m_caller.state, kQESuspended);
    EXPECT_EQ(GetCurrentECTX()->subroutineCaller, nullptr);
    EXPECT_EQ(*m_header->entry.busy, 0);
}

TEST_F(Subroutine, GivesBackMemoryOnTheMainThreadBeforeItReturns)
{
    EXPECT_EQ(SubrKQEntrance(&m_caller, &m_header->entry), kSubrEntered);
    // A result of 1 means that the subroutine may return now, and 0 that it has to wait for the
    // main thread.
    EXPECT_EQ(SubKQFinish(m_header), 1);
    FlagAnxiousDeallocVarProc(m_header);
    EXPECT_EQ(SubKQFinish(m_header), 1);  // no main thread has to do this
    MainThread main;
    EXPECT_EQ(SubKQFinish(m_header), 0);
    main.Run();
    EXPECT_EQ(m_header->gaveMemoryBack, 1);
    EXPECT_EQ(m_header->givesMemoryBack, 0);
    // When the work on the main thread is done, the callee's element is queued, so that the
    // subroutine can finish its return.
    EXPECT_EQ(RemESystemRunQ(GetCurrentECTX()->system, &m_header->entry.callee), 1);
    EXPECT_EQ(SubrKQExit(&m_header->entry), &m_caller);
}

TEST_F(Subroutine, ShowsWhatItsCallerWantsToSee)
{
    // The three numbers after the inputs are the expected latch, callPanelFlags and callSuspends.
    // Results add up: 0x80000001 alone gives 1 and a logged panel alone gives 8, so together they
    // give 9.
    struct { uint32_t flags; uint8_t check, wantsPanel, latch, first, second, own = 0; } cases[] = {
        {0x00000000, 0, 0, 1, 0, 0}, {0x00000001, 0, 1, 0, 0, 0}, {0x00000001, 1, 1, 1, 0, 0}, {0x00800001, 0, 0, 1, 0, 0},
        {0x00400001, 0, 0, 0, 2, 0}, {0x20000001, 0, 0, 0, 8, 0}, {0x80000001, 0, 0, 1, 1, 0}, {0x10000001, 0, 0, 1, 3, 1},
        {0x00000001, 1, 0, 0, 8, 0, kPanelIsLogged}, {0x80000001, 1, 0, 1, 9, 0, kPanelIsLogged}, {0x00000001, 1, 0, 1, 1, 0, kPanelIsShown},
    };
    m_header->entry.caller = &m_caller;
    for (const auto& c : cases) {
        // The extra bit is expected to be gone afterwards, since the flags must equal those of the
        // case. Cases without high bits are tried without it.
        m_call.flags = c.flags | 0x200000;
        m_header->needsDebugCheck = c.check;
        m_header->wantsNewValues = c.wantsPanel;
        m_header->panelFlags = c.own;
        // The mark of an earlier call must not count for the next one, so it is set here and has
        // to be cleared.
        m_header->gaveMemoryBack = 1;
        if (!(c.flags >> 16))
            m_call.flags = c.flags;
        EXPECT_EQ(ApplyCallerOptions(m_header), 0);
        EXPECT_EQ(m_header->panelUpdateLatch, c.latch) << std::hex << c.flags;
        EXPECT_EQ(m_header->callPanelFlags, c.first) << std::hex << c.flags;
        EXPECT_EQ(m_header->callSuspends, c.second) << std::hex << c.flags;
        EXPECT_EQ(m_header->gaveMemoryBack, 0);
        EXPECT_EQ(m_call.flags, c.flags);
    }
    // Members are destroyed in reverse order, so m_caller goes before the unit whose entry would
    // still point at it.
    m_header->entry.caller = nullptr;
}
