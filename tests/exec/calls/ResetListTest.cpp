/*
 * Stops units and clumps in various states and checks what remains to be waited for. A stop marks
 * elements with isBeingStopped and puts their data space on a list, which IsResetInProgress
 * reports on. ProcessResetDataSpaces takes a data space off once its marks are gone, and
 * ResetDSRemove takes it off at once. RemQEKQEntry returns the data space whose reset has begun,
 * or null if there is none to wait for. Many tests end by taking a clump off the run queue, which
 * both proves that it was queued and tidies up.
 */
#include "exec/calls/ResetList.h"
#include "core/threads/ThMutex.h"
#include "exec/calls/Turnstile.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/ExecQ.h"
#include "support/EngineThread.h"
#include "support/RunningExec.h"
#include "support/TestKQ.h"

namespace {

class Reset : public testing::Test {
protected:
    RunningExec m_exec;
    TestKQ m_unit;
    // Members are initialized in order, so the engine and the unit exist before the unit is made
    // ready.
    DSHeader* const m_header = m_unit.MakeReady();
};

}  // namespace

TEST_F(Reset, MarksTheElementsOfARunUntilAllHaveEnded)
{
    // A go element as the caller makes this a run that was started from outside, which is what
    // CodeResetMsg stops.
    m_header->entry.caller = &m_header->goElement;
    EXPECT_EQ(CodeResetMsg(m_unit.dataSpace, &m_header->goElement), m_header);
    EXPECT_TRUE(IsResetInProgress());
    EXPECT_EQ(m_header->goElement.isBeingStopped, 1);
    EXPECT_EQ(m_header->clumps[0].isBeingStopped, 1);
    EXPECT_EQ(CodeResetMsg(m_unit.dataSpace, &m_header->goElement), nullptr);  // the unit is already being reset

    // The result stays 0 while marks are left, and becomes 1 when the list is empty.
    EXPECT_EQ(ProcessResetDataSpaces(), 0);
    m_header->goElement.isBeingStopped = m_header->entry.callee.isBeingStopped = m_header->clumps[0].isBeingStopped = 0;
    EXPECT_EQ(ProcessResetDataSpaces(), 1);
    EXPECT_FALSE(IsResetInProgress());
}

// The run that was reset has ended, and the next run waits for its panel. The reset must leave it waiting until the panel is shown.
TEST_F(Reset, LeavesTheNextRunToItsPanel)
{
    m_header->entry.caller = &m_header->goElement;
    EXPECT_EQ(CodeResetMsg(m_unit.dataSpace, &m_header->goElement), m_header);
    QElement& callee = m_header->entry.callee;
    m_header->goElement.isBeingStopped = callee.isBeingStopped = m_header->clumps[0].isBeingStopped = 0;
    callee.state = kQESuspendedForPanel;
    EXPECT_EQ(ProcessResetDataSpaces(), 1);
    EXPECT_EQ(callee.state, kQESuspendedForPanel);
    // A 0 means that the element was not in the run queue, so the reset did not wake it.
    EXPECT_EQ(RemESystemRunQ(GetCurrentECTX()->system, &callee), 0);
}

TEST_F(Reset, TakesAWaitingCallerOffTheQueue)
{
    TestKQ callerUnit;
    DSHeader* const calling = callerUnit.MakeReady();
    QElement& caller = calling->clumps[0];
    EContext* const runner = GetCurrentECTX();
    ASSERT_NE(runner, nullptr);
    // The caller is put into the run queue of the system to which this context belongs, so the
    // field must be set before the reset.
    caller.waitingRunner = runner;
    caller.state = kQESuspended;
    caller.isBeingStopped = 1;
    EnQUnprotected(m_header->entry.waitQueue, &caller);
    EXPECT_EQ(RemQEKQEntry(&caller, &m_header->entry), nullptr);
    EXPECT_EQ(m_header->entry.waitQueue->count.Get(), 0);
    EXPECT_EQ(caller.state, kQEIdle);
    EXPECT_EQ(RemESystemRunQ(runner->system, &caller), 1);  // the caller is queued, so that it can end
    EXPECT_FALSE(IsResetInProgress());
}

// A late stop: the calling unit already works for its next caller. The call may also come from the unit's own element.
TEST_F(Reset, LeavesTheCallsOfTheNextRunAlone)
{
    TestKQ callerUnit;
    DSHeader* const calling = callerUnit.MakeReady();
    for (QElement* const caller : {&calling->clumps[0], &calling->entry.callee}) {
        m_header->entry.caller = caller;
        // Neither caller carries a stop mark, and that is how the call is recognized as belonging
        // to a later run.
        EXPECT_EQ(RemQEKQEntry(caller, &m_header->entry), nullptr) << caller->index;
        EXPECT_FALSE(IsResetInProgress());
    }
    // The caller's unit is destroyed at the end of this test, before m_unit, so the link must not
    // stay.
    m_header->entry.caller = nullptr;
}

TEST_F(Reset, ForgetsADataSpaceThatGoesAway)
{
    // A null element stops the unit itself, whoever calls it. As there is no caller to mark, the
    // header remembers the reset in resetWithoutElement.
    EXPECT_EQ(RemQEKQEntry(nullptr, &m_header->entry), m_header);
    EXPECT_EQ(m_header->resetWithoutElement, 1);
    ResetDSRemove(m_unit.dataSpace);
    EXPECT_FALSE(IsResetInProgress());
}

TEST_F(Reset, LetsTheClonesOfAUnitEndFirst)
{
    TestKQ cloned;
    DSHeader* const clone = cloned.MakeReady();
    m_header->nextClone = cloned.dataSpace;
    m_unit.hasClones = true;
    // The question is about the original, but the answer is the clone, because that one has to end
    // before its original.
    EXPECT_EQ(RemQEKQEntry(nullptr, &m_header->entry), clone);
    ResetDSRemove(cloned.dataSpace);
}

// An endless recursion has thousands of clones, and others than the clump are in nearly all of them.
TEST_F(Reset, WaitsForNoCloneThatTheClumpIsNotIn)
{
    TestKQ cloned, callerUnit, otherUnit;
    DSHeader* const clone = cloned.MakeReady();
    m_header->nextClone = cloned.dataSpace;
    m_unit.hasClones = true;
    QElement* const clump = &callerUnit.MakeReady()->clumps[0];
    clump->isBeingStopped = 1;
    // The clone is first empty and then in use by a clump of another unit. In both cases the
    // stopped clump has no business there.
    for (QElement* const inside : {static_cast<QElement*>(nullptr), &otherUnit.MakeReady()->clumps[0]}) {
        clone->entry.caller = inside;
        std::atomic<bool> isBusy = false, isOver = false;
        // The flags are declared before the thread that uses them, so they are destroyed after it.
        EngineThread other([&] {
            const ThMutexHolder holder(clone->entry.rights);
            isBusy = true;
            // The lock is held for up to 10,000 sleeps of one millisecond. If the reset waited for
            // it, the loop would run out with isOver still false, and the check below would fail.
            for (int32_t i = 0; i < 10'000 && !isOver; i++)
                ThSleep(1);
            EXPECT_TRUE(isOver);
        });
        // The reset may start only when the lock is really held, otherwise the test would prove
        // nothing.
        while (!isBusy)
            ThSleep(1);
        EXPECT_EQ(RemQEKQEntry(clump, &m_header->entry), nullptr);
        isOver = true;
    }
    clone->entry.caller = nullptr;
}

TEST_F(Reset, FindsTheClumpInAClone)
{
    TestKQ cloned, callerUnit;
    DSHeader* const clone = cloned.MakeReady();
    m_header->nextClone = cloned.dataSpace;
    m_unit.hasClones = true;
    QElement* const clump = &callerUnit.MakeReady()->clumps[0];
    clump->isBeingStopped = 1;
    clump->waitingRunner = GetCurrentECTX();

    // First the clump merely waits at the clone. It is taken off the queue and nothing is left to
    // wait for, so the result is null.
    EnQUnprotected(clone->entry.waitQueue, clump);
    EXPECT_EQ(RemQEKQEntry(clump, &m_header->entry), nullptr);
    EXPECT_EQ(clone->entry.waitQueue->count.Get(), 0);
    EXPECT_EQ(RemESystemRunQ(clump->waitingRunner->system, clump), 1);

    for (QElement* const inside : {clump, &clone->invariantElement}) {  // the clone's own element prepares it for the call
        clone->entry.caller = inside;
        EXPECT_EQ(RemQEKQEntry(clump, &m_header->entry), clone) << inside->index;
        clone->entry.caller = nullptr;
        // The marks and the list entry are removed so that the second round starts with a clean
        // clone.
        Turnstile(clone).TakeOffMarks();
        ResetDSRemove(cloned.dataSpace);
    }
}

// As soon as a clump has taken its procedure back, it disposes of what the procedure uses. So the reset must have finished the call by then.
TEST_F(Reset, CallsAClumpsProcedureBeforeTheClumpCanTakeItBack)
{
    struct Wait {
        std::atomic<bool> isCalled = false, isEnded = false, cameLate = false;
    } wait;
    QElement* const clump = &m_header->clumps[0];
    const auto cancel = [](void* argument) {
        Wait& cancelled = *static_cast<Wait*>(argument);
        cancelled.isCalled = true;
        // The sleep gives the other thread time to get through SetElementCleanup too early. If it
        // does, isEnded is already set and cameLate becomes true.
        ThSleep(20);
        cancelled.cameLate = cancelled.isEnded.load();
    };
    EXPECT_EQ(SetElementCleanup(clump, cancel, &wait), kNoErr);
    EngineThread other([&] {
        while (!wait.isCalled)
            ThSleep(1);
        // Taking the procedure back has to wait until the running call is over, and the error
        // tells the clump that it was reset.
        EXPECT_EQ(SetElementCleanup(clump, nullptr, nullptr), kElementResetErr);
        wait.isEnded = true;
    });
    EXPECT_EQ(RemQEKQEntry(nullptr, &m_header->entry), m_header);
    // The other thread uses the local wait, so it must have ended before this function returns.
    other.Join();
    EXPECT_FALSE(wait.cameLate);
    ResetDSRemove(m_unit.dataSpace);
}

// An element that starts a unit for outside code waits in the queue like every other caller.
TEST_F(Reset, TakesACallerFromOutsideOffTheQueue)
{
    TestKQ callerUnit;
    QElement& caller = callerUnit.MakeReady()->goElement;
    EContext* const runner = GetCurrentECTX();
    caller.waitingRunner = runner;
    caller.state = kQEBusy;
    EnQUnprotected(m_header->entry.waitQueue, &caller);
    EXPECT_EQ(RemQEKQEntry(&caller, &m_header->entry), nullptr);
    EXPECT_EQ(m_header->entry.waitQueue->count.Get(), 0);
    // Unlike a waiting clump, which becomes idle, this element keeps a state other than 0. It also
    // gets its stop mark from the reset, as the test sets none.
    EXPECT_TRUE(caller.state && caller.isBeingStopped);
    EXPECT_EQ(RemESystemRunQ(runner->system, &caller), 1);
    EXPECT_FALSE(IsResetInProgress());
}

TEST_F(Reset, TakesPanelEventsOfResetElements)
{
    QElement& clump = m_header->clumps[0];
    // Entry 6 carries the address of the clump as a 32-bit integer. The event is taken only if
    // that clump is being stopped, so the same event gives first 0 and then 1.
    const int32_t event[13] = {1000, -2, 0, 0, 2, 0, int32_t(uintptr_t(&clump))};
    EXPECT_EQ(ResetExecOpenCloseFPEvents(event, nullptr), 0);
    clump.isBeingStopped = 1;
    EXPECT_EQ(ResetExecOpenCloseFPEvents(event, nullptr), 1);
    EXPECT_EQ(clump.state, kQEBusy);
    // The clump is still marked here, but with 3 instead of 2 in entry 4 the event is left alone.
    const int32_t other[13] = {1000, -2, 0, 0, 3, 0, event[6]};
    EXPECT_EQ(ResetExecOpenCloseFPEvents(other, nullptr), 0);
    EXPECT_EQ(RemESystemRunQ(GetESystem(m_header->systemIndex), &clump), 1);
}
