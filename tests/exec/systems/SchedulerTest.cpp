/*
 * Runs clumps of loaded test code on real engine threads and checks when, where and in which order
 * they run. The fixture loads the code, then starts the engine and the threads of the standard
 * system. A test sets resumePoint to a routine, queues the clump with EnQRunQ and polls the Data
 * that the routines change. Clumps and data are mostly locals of the test, so it waits for idle
 * data spaces or calls Stop where threads could still use them. Some tests call CondSchedClmp
 * directly, or run clumps on their own thread through WBackground.
 */
#include "core/signals/CountDown.h"
#include "exec/systems/BackgroundExec.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecThreadLoop.h"
#include "gencode/CallbackModule.h"
#include "support/ClumpSpace.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/LoadedCode.h"
#include "support/RunningExec.h"
#include "support/SilentObserver.h"
#include "support/TimeLimit.h"
#include <algorithm>
#include <mutex>
#include <deque>
#include <optional>

namespace {

// Has no time limit of its own: a condition that never comes true keeps the test here.
template <class Done> void WaitUntil(Done done)
{
    while (!done())
        ThSleep(1);
}

void WaitForValue(volatile int* value)
{
    while (!*value)
        (void)RealWait(nullptr, MilliSecs() + 1, MilliSecs(), 0);
}

void EnterSubroutineOf(QElement* caller) { caller->runner->subroutineCaller = caller; }

// The loaded code writes these fields, so their order and types have to match it. They are
// volatile because tests poll them while other threads change them.
struct Data { volatile int steps, ended, last, turns; unsigned handler; volatile int order[8]; };

// Calls outside code twice. A clump that is queued between the calls has to run during the second one.
std::deque<ClumpSpace<Data, 1>>* gMeanwhile;
void CallOutsideTwice(QElement* caller)
{
    EContext* const runner = caller->runner;
    // The engine's threads change the list of idle threads, so it is read under the system's lock.
    const auto isOneIdle = [runner] {
        const std::lock_guard lock(runner->system->lock);
        return runner->system->idle != nullptr;
    };
    BeginRunInsideOfClump(runner);
    EnQRunQ(&gMeanwhile->front().clumps[0]);
    // Waits not only for the first clump but also until the thread that ran it is idle. The second
    // call then begins in a different state from the first, with a spare thread at hand.
    WaitUntil([=] { return gMeanwhile->front().data.steps && isOneIdle(); });
    EndRunInsideOfClump(runner);
    // Queued while the calling thread is back inside. The next BeginRunInsideOfClump has to leave
    // somebody to run it, or the wait below never ends.
    EnQRunQ(&gMeanwhile->back().clumps[0]);
    BeginRunInsideOfClump(runner);
    WaitUntil([] { return gMeanwhile->back().data.steps; });
    EndRunInsideOfClump(runner);
}

// The number of entries has to agree with the last argument of CallbackModule_T below.
const RTRoutine kRoutines[] = {AsRTRoutine(CondSchedClmp), AsRTRoutine(OnOccurrenceWithTimeoutForExec), AsRTRoutine(WaitForValue),
                               AsRTRoutine(EnterSubroutineOf), AsRTRoutine(CallOutsideTwice)};

class SchedulerCallbacks : public gencode::CallbackModule_T<SchedulerCallbacks, 98, 5> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "SchedulerCallbacks";
};

CodeBlock SchedulingCode()
{
    // Static, because the registration refers to the module by its address after this function has
    // returned. Each test registers the same object.
    static SchedulerCallbacks module(kRoutines);
    RegisterCallbackModule(&module);
    return CodeBlock::Load(CODE_BLOCKS "/scheduling.code");
}

class Scheduler : public testing::Test {
protected:
    explicit Scheduler(const char* settings = "ParallelExecutions=2\n") : m_code(SchedulingCode()), m_exec(std::in_place, settings)
    {
        EXPECT_EQ(m_code.Patch(), 0);
        EXPECT_EQ(StartESystemThreads(kStandardNormalSystem), kNoErr);
    }
    void* Code(const char* routine) const { return m_code.Routine(routine); }
    template <class Space> void SetAll(Space& space, const char* routine) const
    {
        for (QElement& clump : space.clumps)
            clump.resumePoint = Code(routine);
    }

    void Stop() { m_exec.reset(); }  // has to run before the data spaces of endless clumps are deleted

    // Declared before the engine and so destroyed after it: the threads have ended by the time
    // their code is unloaded.
    LoadedCode m_code;
    // Optional, so that Stop can end the engine while the locals of a test still exist.
    std::optional<RunningExec> m_exec;
};

struct OneThread : Scheduler {
    OneThread() : Scheduler("ParallelExecutions=1\n") {}
};

}  // namespace

TEST_F(Scheduler, ResumesAClumpWhereItAskedToBe)
{
    ClumpSpace<Data, 1> space;
    SetAll(space, "ThreeSteps");
    EnQRunQ(&space.clumps[0]);
    WaitUntil([&] { return space.data.ended; });
    EXPECT_EQ(space.data.steps, 3);
    // The clump sets ended itself, while it is still running. Only when the data space is idle has
    // the engine finished with it.
    WaitForDataSpaceIdle(&space.header);
    EXPECT_EQ(space.clumps[0].runner->index, kStandardNormalSystem);
}

TEST_F(OneThread, RunsWhatAClumpMadeReadyAfterIt)
{
    ClumpSpace<Data, 3> space;
    SetAll(space, "Note");
    space.clumps[0].resumePoint = Code("ScheduleTwo");
    EnQRunQ(&space.clumps[0]);
    WaitUntil([&] { return space.data.steps == 3; });
    // A single thread makes the order certain: the scheduling clump comes first, then the two
    // others in the order in which they became ready.
    EXPECT_EQ(std::vector<int>(space.data.order, space.data.order + 3), (std::vector{0, 1, 2}));
}

TEST_F(OneThread, GoesOnBehindAClumpThatSpoilsItsRegisters)
{
    ClumpSpace<Data, 2> space;
    SetAll(space, "Spoil");
    for (QElement& clump : space.clumps)
        EnQRunQ(&clump);
    // The second step needs the same thread to go on properly after the first clump has left its
    // registers spoilt.
    WaitUntil([&] { return space.data.steps == 2; });
}

TEST_F(Scheduler, AClumpThatWaitsDoesNotHoldUpWhatItMadeReady)
{
    CDMgrSetProc(nullptr);  // otherwise the ticker would help after a while
    ClumpSpace<Data, 2> space;
    space.clumps[0].resumePoint = Code("WaitForNext");
    space.clumps[1].resumePoint = Code("Note");
    EnQRunQ(&space.clumps[0]);
    WaitUntil([&] { return space.data.ended; });
}

TEST_F(OneThread, ServesTheQueueWhileItsClumpWaitsForAnother)
{
    for (int round = 0; round < 3; round++) {
        ClumpSpace<Data, 2> space;
        space.clumps[0].resumePoint = Code("WaitForNext");
        space.clumps[1].resumePoint = Code("Note");
        EnQRunQ(&space.clumps[0]);
        WaitUntil([&] { return space.data.ended; });
        // The space ends with each round, so the thread has to be done with it before the next one
        // begins.
        WaitForDataSpaceIdle(&space.header);
    }
}

TEST_F(Scheduler, AClumpStartsWithItsLastInput)
{
    // Each call delivers one input. A count of 3 or 2 drops by one and the clump goes on waiting.
    // At 1 it is the last input: the caller runs the clump inline, or yields first if its slice is
    // 0, or the clump is queued if enqueue is set. A count of 0 is reported, but the clump runs
    // all the same.
    struct { int32_t count, enqueue, slice, result, left; bool queued; } cases[] = {
        {3, 1, 1, kClumpNotMine, 2, false}, {2, 0, 1, kClumpNotMine, 1, false},   {1, 0, 1, kRunClumpInline, 1, false},
        {1, 0, 0, kRunClumpAndYield, 1, false}, {1, 1, 1, kClumpNotMine, 1, true}, {0, 0, 1, kRunClumpInline, 0, false},
    };
    DebugLines lines;
    for (const auto& c : cases) {
        // This system and its runner are known only to the test, so no engine thread can take the
        // queued clump before the checks.
        PrEQ system;
        EContext runner;
        runner.system = &system;
        runner.slice = c.slice;
        ClumpSpace<Data, 2> space;
        space.header.entry.system = &system;
        space.clumps[0].runner = &runner;
        space.clumps[1].shortCount = c.count;
        EXPECT_EQ(CondSchedClmp(&space.clumps[1], -1, c.enqueue, 1, &space.clumps[0]), c.result);
        EXPECT_EQ(space.clumps[1].shortCount, c.left);
        EXPECT_EQ(DeqUnprotected(&system.queue) != nullptr, c.queued);
        // The runner changes to the new clump only when the result tells the caller to run it
        // itself.
        EXPECT_EQ(runner.running, c.result == kClumpNotMine ? nullptr : &space.clumps[1]);
    }
    EXPECT_EQ(lines.Take(), (std::vector{DebugLine{kDWarn, "zero shortCount!! in CondSchedClmp()"}}));
}

// As if the unit's tables had been damaged unnoticed: the code schedules a clump that the engine has never prepared. It is still queued.
TEST_F(Scheduler, TakesAClumpThatNobodyHasPrepared)
{
    DebugLines lines;
    PrEQ system;
    EContext runner;
    runner.system = &system;
    ClumpSpace<Data, 2> space;
    space.header.entry.system = &system;
    space.clumps[0].runner = &runner;
    QElement stranger{};
    EXPECT_EQ(CondSchedClmp(&stranger, -1, 1, 0, &space.clumps[0]), kClumpNotMine);
    EXPECT_EQ(DeqUnprotected(&system.queue), &stranger);
    // The stranger began with a null data space, so it has been given that of the clump that
    // scheduled it.
    EXPECT_EQ(stranger.dataSpace, &space.header);
}

// The test ends the time slices itself, faster than the ticker would.
TEST_F(Scheduler, EndlessClumpsTakeTurns)
{
    constexpr int32_t kOther = 7;  // the threads of this system start when all clumps are queued
    std::deque<ClumpSpace<Data, 1>> spaces;
    for (int32_t i = 0; i < 5; i++) {
        SetAll(spaces.emplace_back(kOther), "Endless");
        EnQRunQ(&spaces.back().clumps[0]);
    }
    // One thread has to serve all five clumps, so none of them can advance on a thread of its own.
    GetESystem(kOther)->ShrinkTo(1);
    ASSERT_EQ(StartESystemThreads(kOther), kNoErr);
    // The comma runs the break before each look at the counter, so every poll ends a time slice.
    WaitUntil([&] { return ExecBreakOutRoutine(), spaces.back().data.turns >= 50; });
    // The counters are compared after the threads have ended, when they no longer change.
    Stop();
    // Taking turns in a circle, no clump can be more than one turn ahead: when the last has had
    // 50, the others have had 50 or 51.
    for (auto& space : spaces)
        EXPECT_NEAR(space.data.turns, spaces.back().data.turns, 1);
}

// A thread whose subroutine waits must forget it. Otherwise it would run its next clump without a break, like a subroutine.
TEST_F(OneThread, ForgetsASubroutineThatWaits)
{
    const TimeLimit limit;
    ClumpSpace<Data, 2> calling;
    ClumpSpace<Data, 1> other;
    SetAll(calling, "Endless");
    SetAll(other, "Endless");
    calling.clumps[0].resumePoint = Code("WaitInSubroutine");
    EnQRunQ(&calling.clumps[0]);
    EnQRunQ(&other.clumps[0]);
    // Both counters have to rise. If the thread still believed it was in the subroutine, the other
    // clump would keep it and calling would get no more turns.
    WaitUntil([&] { return ExecBreakOutRoutine(), other.data.turns >= 3 && calling.data.turns >= 3; });
    Stop();
}

TEST_F(OneThread, IsReplacedWhileItIsInOutsideCode)
{
    const TimeLimit limit;
    ClumpSpace<Data, 1> calling;
    std::deque<ClumpSpace<Data, 1>> meanwhile;
    for (int32_t i = 0; i < 2; i++)
        SetAll(meanwhile.emplace_back(), "Note");
    // Has to be set before the clump is queued, since CallOutsideTwice reads it on the engine's
    // thread.
    gMeanwhile = &meanwhile;
    SetAll(calling, "CallOutsideTwice");
    EnQRunQ(&calling.clumps[0]);
    WaitForValue(&calling.data.ended);
    Stop();
}

TEST_F(OneThread, AHigherPriorityGetsInAndALowerOneWaits)
{
    // The endless clump has the default priority, which has to lie between 0 and 2 for this test.
    ClumpSpace<Data, 1> endless, higher(kStandardNormalSystem, 2), lower(kStandardNormalSystem, 0);
    SetAll(endless, "Endless");
    SetAll(higher, "ThreeSteps");
    SetAll(lower, "ThreeSteps");
    EnQRunQ(&endless.clumps[0]);
    EnQRunQ(&lower.clumps[0]);
    EnQRunQ(&higher.clumps[0]);
    WaitUntil([&] { return ExecBreakOutRoutine(), higher.data.ended; });
    EXPECT_EQ(lower.data.steps, 0);
    WaitUntil([&] {
        // The permission is used up by a single yield, so it is given again before each break.
        // Without it the lower clump would wait forever.
        endless.clumps[0].lowestOnce = 1;
        ExecBreakOutRoutine();
        return lower.data.ended;
    });
    Stop();
}

// Some threads run out of work while others queue more of it, at the same time.
TEST_F(Scheduler, LosesNoClumpOnTheWayFromThreadToThread)
{
    std::deque<ClumpSpace<Data, 2>> spaces(6);
    for (int round = 0; round < 40; round++) {
        for (auto& space : spaces) {
            SetAll(space, "Chain");
            space.data.steps = 0;
            space.data.ended = 0;
            // The chains grow from 1 step in the first round to 781 in the last, so they end at
            // different moments relative to the queueing of the next ones.
            space.data.last = 1 + round * 20;
            EnQRunQ(&space.clumps[0]);
        }
        for (auto& space : spaces)
            WaitUntil([&] { return ExecBreakOutRoutine(), space.data.ended; });
    }
    for (auto& space : spaces) {
        WaitForDataSpaceIdle(&space.header);
        // An exact count shows both that no clump was lost and that none ran twice.
        EXPECT_EQ(space.data.steps, space.data.last);
    }
}

// Works with idle threads, and also while all of them are busy.
TEST_F(Scheduler, AnOccurrenceResumesTheClumpThatWaitsForIt)
{
    ClumpSpace<Data, 1> busy[2], waiting;
    for (int32_t round = 0; round < 2; round++) {
        QElement* clump = &waiting.clumps[0];
        clump->resumePoint = Code("WaitForOccurrence");
        const uint32_t occurrence = AllocOccur();
        // The handler gets the clump as its argument and does nothing but queue it again.
        waiting.data.handler = AllocOccurHdlr(occurrence, [](void* waiter) { EnQRunQ(static_cast<QElement*>(waiter)); }, clump);
        EnQRunQ(clump);
        // The new resumePoint shows that the clump has asked to be resumed at Note. The occurrence
        // must not be set earlier, when nobody waits for it.
        WaitUntil([&] { return clump->resumePoint == Code("Note"); });
        (void)Occur(occurrence);
        // The steps aren't reset between the rounds: the first needs 1 and the second 2.
        WaitUntil([&] { return ExecBreakOutRoutine(), waiting.data.steps > round; });
        WaitForDataSpaceIdle(&waiting.header);
        (void)DeallocOccurHdlr(waiting.data.handler);
        (void)DeallocOccur(occurrence);
        // From here on two endless clumps occupy both threads, so in the second round the
        // occurrence has to be noticed by a busy thread.
        for (auto& space : busy) {
            SetAll(space, "Endless");
            if (round == 0)
                EnQRunQ(&space.clumps[0]);
        }
        WaitUntil([&] { return busy[0].data.steps && busy[1].data.steps; });
    }
    Stop();
}

// A thread that runs a callback doesn't count as free. Otherwise clumps that are queued for it would wait for the end of the callback.
TEST_F(Scheduler, NobodyCountsOnAThreadThatRunsCallbacks)
{
    const TimeLimit limit;
    struct {
        std::atomic<bool> hasBegun = false, mayEnd = false;
    } callback;
    ClumpSpace<Data, 2> space;
    QElement* const waiting = &space.clumps[0];
    waiting->resumePoint = Code("WaitForOccurrence");
    space.clumps[1].resumePoint = Code("Note");
    const uint32_t occurrence = AllocOccur();
    space.data.handler = AllocOccurHdlr(occurrence, [](void* argument) {
        auto* const running = static_cast<decltype(callback)*>(argument);
        running->hasBegun = true;
        WaitUntil([=] { return running->mayEnd.load(); });
        running->mayEnd = false;
    }, &callback);
    EnQRunQ(waiting);
    WaitUntil([&] { return waiting->resumePoint == Code("Note"); });

    PrEQ* const system = GetESystem(kStandardNormalSystem);
    EContext* const caller = system->Contexts()[1];
    QElement call{};
    call.state = kQEBusy;
    caller->synchronous = &call;  // as if it ran a unit for outside code: such threads are woken last
    ThEventSignal(caller->event);
    // Waits for the order in which the other thread is first in the idle list and caller second.
    // The other thread then gets the callback, and caller is the one left for the clump.
    WaitUntil([=] {
        const std::lock_guard lock(system->lock);
        return system->idle && system->idle != caller && system->idle->nextIdle == caller;
    });
    (void)Occur(occurrence);
    WaitUntil([&] { return callback.hasBegun.load(); });
    // Queued while the callback is still blocked, so its step can come only from another thread.
    EnQRunQ(&space.clumps[1]);
    WaitUntil([&] { return space.data.steps; });
    callback.mayEnd = true;
    // The handler resets mayEnd as its last access to callback, which is a local of this test and
    // must outlive it.
    WaitUntil([&] { return !callback.mayEnd; });
    // The element is a local, so the thread must not keep its address.
    caller->synchronous = nullptr;
    Stop();
    (void)DeallocOccurHdlr(space.data.handler);
    (void)DeallocOccur(occurrence);
}

// When a thread has ended, the registry gives its number to the next one.
TEST_F(OneThread, HearsOfOccurrencesThoughItsNumberWasThatOfAnotherThread)
{
    constexpr int32_t kOther = 7;
    int32_t former = 0;
    EngineThread([&] { former = GetEntryPointEC()->index; }).Join();
    ASSERT_EQ(StartESystemThreads(kOther), kNoErr);
    ClumpSpace<Data, 1> space(kOther);
    QElement* clump = &space.clumps[0];
    clump->resumePoint = Code("WaitForOccurrence");
    const uint32_t occurrence = AllocOccur();
    space.data.handler = AllocOccurHdlr(occurrence, [](void* waiter) { EnQRunQ(static_cast<QElement*>(waiter)); }, clump);
    EnQRunQ(clump);
    WaitUntil([&] { return clump->resumePoint == Code("Note"); });
    // The thread has to be asleep, so that the occurrence itself must wake it and a later look at
    // the queue can't hide a failure.
    WaitUntil([] {
        std::lock_guard lock(GetESystem(kOther)->lock);
        return GetESystem(kOther)->idle != nullptr;
    });
    // Stops the system that the ended thread had used. The thread that now has its number must go
    // on hearing of occurrences.
    EXPECT_EQ(StopExtraESystem(former), 0);
    (void)Occur(occurrence);
    WaitUntil([&] { return space.data.steps; });
    Stop();
}

// The occurrence is set when the only thread has already looked for occurrences, and is about to wait for work.
TEST_F(OneThread, HearsOfAnOccurrenceWhileItGoesIdle)
{
    ClumpSpace<Data, 1> space;
    QElement* clump = &space.clumps[0];
    const uint32_t occurrence = AllocOccur();
    space.data.handler = AllocOccurHdlr(occurrence, [](void* waiter) { EnQRunQ(static_cast<QElement*>(waiter)); }, clump);

    struct LastMoment : SilentObserver {
        QElement* clump;
        void* waiting;
        uint32_t occurrence;
        // Serves as a hook at the moment in question. The comparison skips calls before the clump
        // waits, and the exchange leaves 0, so the occurrence is set only once.
        void TurnOffProfiling(EContext*) override
        {
            if (clump->resumePoint == waiting)
                (void)Occur(std::exchange(occurrence, 0));
        }
    } observer;
    observer.clump = clump;
    observer.waiting = Code("Note");
    observer.occurrence = occurrence;
    // Attached after its fields are filled in, since the engine's threads may call it at once.
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(&observer), kNoErr);
    clump->resumePoint = Code("WaitForOccurrence");
    EnQRunQ(clump);
    WaitUntil([&] { return space.data.steps; });
    Stop();
}

TEST_F(Scheduler, TheStartUpThreadRunsItsSystemBetweenEvents)
{
    EXPECT_EQ(WBackground(0), 0);
    ClumpSpace<Data, 1> space(kUISystem), other(kUISystem);
    SetAll(space, "ThreeSteps");
    SetAll(other, "ThreeSteps");
    EnQRunQ(&space.clumps[0]);
    EXPECT_EQ(BackgroundExecImportant(), 2);
    EXPECT_EQ(WBackground(0), 0);
    EXPECT_EQ(space.data.steps, 3);

    // A clump that calls this function isn't run again itself: only other clumps get their turn.
    EContext* runner = GetCurrentECTX();
    // Makes it look as if the first clump were running and had called WBackground. The runner has
    // to be unchanged when the call returns.
    runner->running = runner->nested = &space.clumps[0];
    EnQRunQ(&other.clumps[0]);
    EXPECT_EQ(WBackground(0), 0);
    EXPECT_EQ(other.data.steps, 3);
    EXPECT_EQ(runner->running, &space.clumps[0]);
    runner->running = runner->nested = nullptr;

    EnQRunQ(&other.clumps[0]);
    SetInExec(1);
    EXPECT_EQ(WBackground(0), 0);
    // The count is still 3 although the clump is queued again: nothing runs while the flag of
    // SetInExec is set.
    EXPECT_EQ(other.data.steps, 3);
    SetInExec(0);
    // Other threads get 0 and run nothing, even though a clump is waiting.
    EngineThread([] { EXPECT_EQ(WBackground(0), 0); EXPECT_EQ(BackgroundExecImportant(), 0); }).Join();
    EXPECT_EQ(WBackground(0), 0);
}

TEST_F(Scheduler, ExtraSystemsRunClumpsAndEnd)
{
    const int32_t index = StartNewExtraESystem();
    ASSERT_TRUE(IsExtraESystem(index));
    ClumpSpace<Data, 1> space(index);
    SetAll(space, "Endless");
    EnqPrRunQ(index, &space.clumps[0]);
    WaitUntil([&] { return space.data.steps; });
    EXPECT_EQ(space.clumps[0].runner->index, index);
    EXPECT_EQ(StopExtraESystem(index), 0);
    // A system can be stopped once; the second attempt returns 1, and so does an index that is no
    // extra system.
    EXPECT_EQ(StopExtraESystem(index), 1);
    EXPECT_EQ(StopExtraESystem(5), 1);
    EXPECT_EQ(RemESystemRunQ(GetESystem(index), &space.clumps[0]), 1);  // removes the clump, so that the next owner of the system doesn't run it
}

TEST_F(Scheduler, AUnitRunsByItselfAfterAThreadFromOutsideHasCalledIt)
{
    ClumpSpace<Data, 1> space;
    // The entry still names an extra system, as after a call from outside. The go element has to
    // run nevertheless.
    space.header.entry.system = GetESystem(kExtraESystem | kStandardESystems);
    QElement& go = space.header.goElement;
    go.dataSpace = &space.header;
    go.index = kQEGo;
    go.resumePoint = Code("ThreeSteps");
    EnQRunQ(&go);
    WaitUntil([&] { return space.data.ended; });
    Stop();
}

TEST_F(Scheduler, SystemsThatDoNotExistGetNothing)
{
    ClumpSpace<Data, 1> space;
    DebugLines lines;
    EnqPrRunQ(26, &space.clumps[0]);
    EXPECT_EQ(lines.Take(), (std::vector{DebugLine{kDWarn, "bad dsExecSystemIndex in EnqPrRunQ! esIdx:26"}}));
    EXPECT_EQ(StartESystemThreads(kExtraESystem | 154), kArgErr);
    EXPECT_EQ(StartESystemThreads(-1), kArgErr);
}

