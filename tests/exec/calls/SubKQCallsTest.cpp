/*
 * Checks how callers take turns at a unit that serves one of them at a time. The first half plays
 * two callers on the test's own thread and looks at each step between acquiring and releasing,
 * including stops that arrive on the way in. The second half runs compiled clumps on the threads
 * of several systems and compares the totals at the end. A release hands the unit straight to the
 * next waiter, which is then queued and asks again. Observers are heard only while the context's
 * profiling field is set, so tests use them to act at an exact moment inside the engine.
 */
#include "exec/calls/SubKQCalls.h"
#include "CallingCode.h"
#include "exec/calls/ResetList.h"
#include "exec/calls/Turnstile.h"
#include "core/lists/PtrCache.h"
#include "exec/dataspace/DataSpace.h"
#include "support/ClumpSpace.h"
#include "support/DebugLines.h"
#include "support/RunningExec.h"
#include "support/SilentObserver.h"
#include <deque>

namespace {

using Data = CallData;

// A unit that other units call.
struct Callee : ClumpSpace<Data, 1> {
    explicit Callee(int32_t systemIndex = kStandardNormalSystem) : ClumpSpace(systemIndex)
    {
        // The entry record owns what InitKQEntryRec creates, so the destructor has to dispose of
        // it while the header still exists.
        EXPECT_EQ(InitKQEntryRec(&header.entry, true, 0), kNoErr);
        header.entry.callee.dataSpace = &header;
        header.entry.callee.index = kQECallee;
        // Header and data space point at each other, since a pool hands out data spaces while
        // callers work with headers.
        header.owner = &dataSpace;
        dataSpace.m_header = &header;
    }
    ~Callee() { DisposeKQEntryRec(&header.entry); }
    // Both links have to be gone: a unit that was handed on has a caller although nothing may be
    // running in it yet.
    bool IsFree() const { return !header.entry.caller && !header.running; }

    DataSpace dataSpace{};
};

// Two callers on the test's own thread.
class TwoCallers : public testing::Test {
protected:
    // With time left in the slice, a release returns 0 and the caller goes on at once. With 0 it
    // returns 1 and the caller is queued.
    TwoCallers() { m_runner->slice = 1; }

    RunningExec m_exec;
    EContext* const m_runner = GetCurrentECTX();
    Callee m_callee;
    ClumpSpace<Data, 2> m_callers;
    QElement *const m_first = &m_callers.clumps[0], *const m_second = &m_callers.clumps[1];
};

// A null result tells the caller to stop running, because it now stands in the unit's queue.
constexpr DSHeader* kWaits = nullptr;

}  // namespace

TEST_F(TwoCallers, TheSecondGetsTheUnitFromTheFirstsRelease)
{
    DSHeader* const callee = &m_callee.header;
    EXPECT_EQ(AcquireDSStaticProc(callee, m_first, 0, kCallSerial), callee);
    EXPECT_EQ(AcquireDSStaticProc(callee, m_second, 0, kCallSerial), kWaits);
    EXPECT_EQ(ReleaseDSStaticProc(callee, m_first, kCallSerial), 0);
    EXPECT_EQ(m_runner->running, m_first);
    // The unit belongs to the second caller before that clump runs again, so a third one could not
    // slip in between. Its repeated request is then answered with the callee, not with another
    // wait.
    EXPECT_EQ(callee->entry.caller, m_second);
    EXPECT_EQ(RemESystemRunQ(m_runner->system, m_second), 1);  // the caller is queued, and then asks again
    EXPECT_EQ(AcquireDSStaticProc(callee, m_second, 0, kCallSerial), callee);
    EXPECT_EQ(ReleaseDSStaticProc(callee, m_second, kCallSerial), 0);
    EXPECT_TRUE(m_callee.IsFree());
}

TEST_F(TwoCallers, AWaiterThatIsResetDoesNotGetTheUnit)
{
    DSHeader* const callee = &m_callee.header;
    EXPECT_EQ(AcquireDSStaticProc(callee, m_first, 0, kCallSerial), callee);
    EXPECT_EQ(AcquireDSStaticProc(callee, m_second, 0, kCallSerial), kWaits);
    // The mark is set while the clump is already in the unit's queue. The release therefore has to
    // look at it, pass the clump over and leave the unit free.
    m_second->isBeingStopped = 1;
    EXPECT_EQ(ReleaseDSStaticProc(callee, m_first, kCallSerial), 0);
    EXPECT_TRUE(m_callee.IsFree());
    EXPECT_EQ(RemESystemRunQ(m_runner->system, m_second), 1);
    // The passed-over clump still runs once more to learn its fate, and this answer differs from
    // both a unit and a wait.
    EXPECT_EQ(AcquireDSStaticProc(callee, m_second, 0, kCallSerial), reinterpret_cast<DSHeader*>(kCallerMayNot));
}

// A caller that is stopped on its way into the callee takes back the debugger's wish to pause there. Otherwise the next run would pause.
TEST_F(TwoCallers, WhoIsStoppedOnHisWayInForgetsToPauseThere)
{
    struct : SilentObserver {
        void SuspendExecutionAndSync(EContext*, QElement* caller) override { caller->isBeingStopped = 1; }  // the caller is stopped at this moment
    } observer;
    KQParamTable call{};
    call.flags = kCallPausesAtStart;
    m_second->paramTable = &call;
    // The first caller keeps the unit, so the second has to wait, and it is on the way to this
    // wait that the observer is called.
    EXPECT_EQ(AcquireDSStaticProc(&m_callee.header, m_first, 0, kCallSerial), &m_callee.header);
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(&observer), kNoErr);
    m_runner->profiling = 1;
    EXPECT_EQ(AcquireDSStaticProc(&m_callee.header, m_second, 0, kCallSerial), reinterpret_cast<DSHeader*>(kCallerMayNot));
    // The pause flag was the only one set, so 0 shows that it was taken back.
    EXPECT_EQ(call.flags, 0u);
    m_runner->profiling = 0;
    EXPECT_EQ(ExecObserverDispatcher::GetInstance()->DetachObserver(&observer), kNoErr);
    EXPECT_EQ(ReleaseDSStaticProc(&m_callee.header, m_first, kCallSerial), 0);
}

TEST_F(TwoCallers, ACallerWhoseTimeIsOverGoesOnLater)
{
    DSHeader* const callee = &m_callee.header;
    EXPECT_EQ(AcquireDSStaticProc(callee, m_first, 0, kCallSerial), callee);
    m_runner->slice = 0;
    // A result of 1 tells the clump to return to the scheduler. The call itself is over, and the
    // clump is found in the run queue.
    EXPECT_EQ(ReleaseDSStaticProc(callee, m_first, kCallSerial), 1);
    EXPECT_EQ(RemESystemRunQ(m_runner->system, m_first), 1);
}

// Profilers have to be told of the change from caller to callee. Otherwise the caller's time before the call would be lost.
TEST_F(TwoCallers, ProfilersHearThatTheCalleeRunsForItsCaller)
{
    struct : SilentObserver {
        std::pair<QElement*, QElement*> entered;
        void SubKQEntrance(EContext*, QElement* caller, QElement* callee, int32_t) override { entered = {caller, callee}; }
    } observer;
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(&observer), kNoErr);
    m_runner->profiling = 1;
    // The entrance returns 1 when the callee may run, and the exit returns the caller that goes
    // on.
    EXPECT_EQ(KQEntrance(m_first, &m_callee.header.entry), 1);
    EXPECT_EQ(observer.entered, std::pair(m_first, &m_callee.header.entry.callee));
    EXPECT_EQ(KQExit(&m_callee.header.entry), m_first);
    m_runner->profiling = 0;
    EXPECT_EQ(ExecObserverDispatcher::GetInstance()->DetachObserver(&observer), kNoErr);
}

TEST_F(TwoCallers, BadCallsAreReported)
{
    DebugLines lines;
    // An empty header has no usable entry, which the release must notice before it follows a
    // pointer.
    DSHeader broken{};
    EXPECT_EQ(ReleaseDSStaticProc(&broken, m_first, kCallSerial), 1);
    EXPECT_EQ(ReleaseDSStaticProc(&m_callee.header, nullptr, kCallSerial), 1);
    EXPECT_EQ(AcquireDSStaticProc(&m_callee.header, m_first, 0, SubKQCallClass(9)), nullptr);
    EXPECT_EQ(KQEntrance(m_first, nullptr), 0);
    // The exit has no caller to give back, so it returns 1, which is neither null nor the address
    // of an element.
    EXPECT_EQ(KQExit(&m_callee.header.entry), reinterpret_cast<QElement*>(1));
    // Taking the lines also checks their order: five bad calls give one warning each.
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "NULL or bad KQEntry pointer in ReleaseDS"},
                                                    {kDWarn, "why no caller in ReleaseDS"},
                                                    {kDWarn, "bad subKQCallClass"},
                                                    {kDWarn, "NULL or bad KQEntry pointer in KQEntrance"},
                                                    {kDWarn, "why no caller in KQExit"}}));
}

TEST_F(TwoCallers, EachCallOfAPooledUnitTakesACloneAndMovesItsParameters)
{
    struct EmptyPool : PtrCache<DataSpace> {
        // A pool that finds nothing may try to make a new element. Returning 0 prevents this, so
        // the clone added below is the only one to be had.
        int32_t CacheExhausted() override { return 0; }
    } pool;
    Callee clone;
    // The call looks for the pool in the original's header, but the release gets only the clone,
    // so both need the pointer.
    m_callee.header.clonePool = clone.header.clonePool = &pool;
    EXPECT_TRUE(pool.AddElt(&clone.dataSpace));
    // The parameters must lie directly behind the table, where the engine looks for them.
    struct { KQParamTable table; KQParam params[2]; } call{};
    call.table.count = 2;
    // The flag 0x10000000 marks an address inside the callee's data. It is moved to the same
    // offset in the clone, while the second parameter has no such flag and keeps pointing at the
    // call.
    call.params[0] = {&m_callee.data, 4 | 0x10000000};
    call.params[1] = {&call, 4};
    m_first->paramTable = &call;

    EXPECT_EQ(AcquireDSStaticProc(&m_callee.header, m_first, 0, kCallPooled), &clone.header);
    EXPECT_EQ(call.params[0].value, &clone.data);
    EXPECT_EQ(call.params[1].value, &call);
    EXPECT_EQ(ReleaseDSStaticProc(&clone.header, m_first, kCallPooled), 0);
    EXPECT_TRUE(clone.IsFree());
    // Getting the same element again shows that the release has put the clone back into the pool.
    EXPECT_EQ(pool.GetElt(), &clone.dataSpace);
}

// A stop visits the clones without their locks. Here it looks just before the caller comes in, which has waited for a thread that read the clone's values.
TEST_F(TwoCallers, WhoIsStoppedOnHisWayIntoACloneLeavesIt)
{
    struct EmptyPool : PtrCache<DataSpace> {
        int32_t CacheExhausted() override { return 0; }
    } pool;
    Callee clone;
    // A local struct cannot use the variables of the function around it, so the clone is passed in
    // and kept as a pointer.
    struct Moments : SilentObserver {
        explicit Moments(DSHeader* header) : clone(header) {}
        void SuspendExecutionAndSync(EContext*, QElement*) override { Turnstile(clone).EndVisit(); }
        void ResumeExecution(EContext*, QElement* caller) override { caller->isBeingStopped = 1; }
        DSHeader* const clone;
    } moments(&clone.header);
    m_callee.header.clonePool = clone.header.clonePool = &pool;
    EXPECT_TRUE(pool.AddElt(&clone.dataSpace));
    // The visit blocks the clone, so the caller has to wait for it. The observer ends the visit
    // when the wait begins, and marks the caller as stopped when the wait is over.
    ASSERT_TRUE(Turnstile(&clone.header).TryVisit());
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(&moments), kNoErr);
    m_runner->profiling = 1;
    EXPECT_EQ(PooledKQEntrance(m_first, &m_callee.header.entry), nullptr);
    m_runner->profiling = 0;
    EXPECT_EQ(ExecObserverDispatcher::GetInstance()->DetachObserver(&moments), kNoErr);
    EXPECT_TRUE(clone.IsFree());
    EXPECT_EQ(pool.GetElt(), &clone.dataSpace);
    EXPECT_EQ(RemESystemRunQ(m_runner->system, m_first), 1);  // the caller is queued, so that it can end
}

namespace {

// The name becomes part of the test's name, and call is the routine in the code block that makes
// the calls. A calleesSystem of 0 leaves the callee where its constructor put it.
struct CallCase { const char* name; SubKQCallClass callClass; const char* call; int32_t calleesSystem; };

// Callers in two systems, on several threads each. The callee yields in the middle of its work.
class ManyCallers : public testing::TestWithParam<CallCase> {
protected:
    static constexpr int kCalls = 300, kOtherSystem = 7, kThirdSystem = 12;

    ManyCallers() : m_code(CallingCode())
    {
        EXPECT_EQ(m_code.Patch(), 0);
        // The threads of all three systems are started in each case, although only some cases have
        // a callee in the third.
        for (const int32_t system : {kStandardNormalSystem, kOtherSystem, kThirdSystem})
            EXPECT_EQ(StartESystemThreads(system), kNoErr);
        const CallCase& c = GetParam();
        m_callee.data.callClass = c.callClass;
        m_callee.header.entryAddress = m_code.Routine("Entered");
        if (c.calleesSystem) {
            // The preferred class and the system index are set together, so that they agree on
            // where the callee runs.
            m_callee.header.prefEClass = int8_t(ESystemClass(c.calleesSystem));
            m_callee.header.systemIndex = uint32_t(c.calleesSystem);
        }
        if (c.callClass == kCallSerialSubroutine)
            m_callee.header.entry.busy = &m_busy;
        // Four callers work in each of the two systems, and their priorities go 0, 1, 2, 0, 1, 2,
        // 0, 1, so that both systems mix them.
        for (int i = 0; i < 8; i++)
            AddCaller(i % 2 ? kOtherSystem : kStandardNormalSystem, uint8_t(i % 3));
    }
    // The entry gets back the queue it was created with, because ~Callee runs after this and
    // disposes of the entry.
    ~ManyCallers() override { m_callee.header.entry.waitQueue = m_queue; }

    void AddCaller(int32_t home, uint8_t priority)
    {
        // A deque does not move its elements when one is added at the end. This matters because
        // queues and the callee keep addresses of the clumps.
        ClumpSpace<Data, 1>& caller = m_callers.emplace_back(home, priority);
        caller.data.callee = &m_callee.header;
        caller.data.callClass = GetParam().callClass;
        caller.data.home = home;
        caller.data.left = kCalls;
        // The clump starts at the beginning of the routine that makes the calls.
        caller.clumps[0].resumePoint = caller.data.call = m_code.Routine(GetParam().call);
    }

    // Starts the calls, and repeats the test's own work until all of them are done.
    template <class Work> void Run(Work work)
    {
        // All callers are queued before the first wait, so that they compete for the callee.
        for (auto& caller : m_callers)
            EnQRunQ(&caller.clumps[0]);
        for (auto& caller : m_callers)
            while (!caller.data.done) {
                work();
                ExecBreakOutRoutine();
                ThSleep(1);
            }
        for (auto& caller : m_callers) {
            // A clump can report that it is done while it is still on its way out, so the data
            // space must be idle before it is checked or destroyed.
            WaitForDataSpaceIdle(&caller.header);
            EXPECT_EQ(caller.data.strayed, 0);
        }
        WaitForDataSpaceIdle(&m_callee.header);
        // No call may be lost or made twice: eight callers with 300 calls each give 2400.
        EXPECT_EQ(m_callee.data.total, int(m_callers.size()) * kCalls);
        EXPECT_EQ(m_callee.data.broken, 0);
        EXPECT_TRUE(m_callee.IsFree());
        EXPECT_EQ(m_queue->count, 0);
    }

    void CallOnce()
    {
        AddCaller(kStandardNormalSystem, 1);
        ClumpSpace<Data, 1>& caller = m_callers.back();
        // AddCaller has set 300 calls. The change has to come before the clump is queued, since
        // another thread may start it at once.
        caller.data.left = 1;
        EnQRunQ(&caller.clumps[0]);
        while (!caller.data.done) {
            ExecBreakOutRoutine();
            ThSleep(1);
        }
        WaitForDataSpaceIdle(&caller.header);
        WaitForDataSpaceIdle(&m_callee.header);
    }

    LoadedCode m_code;
    RunningExec m_exec{"ParallelExecutions=3\n"};
    Callee m_callee;
    // The queue is remembered from the start, so the last checks do not depend on what the entry
    // points at by then.
    ExecQ* const m_queue = m_callee.header.entry.waitQueue;
    int32_t m_busy = 0;
    std::deque<ClumpSpace<Data, 1>> m_callers;
};

// A fixture of its own lets the resets run with a shorter list of cases than the plain calls.
class ResetCallers : public ManyCallers {};

}  // namespace

TEST_P(ManyCallers, TakeTurnsAndGoOnWhereTheyCameFrom) { Run([] {}); }

INSTANTIATE_TEST_SUITE_P(Ways, ManyCallers, testing::Values(
    CallCase{"Serial",           kCallSerial,           "CallByAcquiring", 0},
    CallCase{"SerialElsewhere",  kCallSerial,           "CallByAcquiring", 12},
    CallCase{"SerialSubroutine", kCallSerialSubroutine, "CallByAcquiring", 0},
    CallCase{"Subroutine",       kCallSerialSubroutine, "CallSubroutine",  0},
    CallCase{"Entered",          kCallSerial,           "CallByEntering",  0},
    CallCase{"EnteredElsewhere", kCallSerial,           "CallByEntering",  12}),
    [](const auto& info) { return info.param.name; });

// If a caller is running the callee at that moment, the end of its call also ends the reset.
TEST_P(ResetCallers, LeaveNothingBehind)
{
    Run([&] {
        // A null element resets the callee for whoever is using it. This is repeated while the
        // calls go on, and still no call may be missing from the total.
        RemQEKQEntry(nullptr, &m_callee.header.entry);
        ProcessResetDataSpaces();
    });
    CallOnce();  // the last reset may have found no caller, and then stops the next one
    EXPECT_EQ(ProcessResetDataSpaces(), 1);
}

INSTANTIATE_TEST_SUITE_P(Ways, ResetCallers, testing::Values(
    CallCase{"Serial",          kCallSerial, "CallByAcquiring", 0},
    CallCase{"SerialElsewhere", kCallSerial, "CallByAcquiring", 12}),
    [](const auto& info) { return info.param.name; });
