/*
 * Exercises occurrences, the handlers armed on them, timed waits, thread groups and the interrupt
 * path. Setting an occurrence fires its armed handlers; the callbacks then usually wait until the
 * group that armed them is processed. The fixture starts the manager and has this thread's group
 * signal m_fired, while callbacks add letters to gRan. Tests arm, trigger, process and compare the
 * letters, with the clock held where exact times matter.
 */
#include "core/memory/MemoryManager.h"
#include "core/signals/StoppableWait.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "platform/Clock.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/TimeLimit.h"
#include "core/times/Clock.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <thread>

namespace {

// The callbacks that have run, in order: each callback's argument is the address of its letter.
std::string gRan;
std::mutex gRanLock;
char gLetters[] = "abcdefghijklmnopqrstuvwxyz";

void Note(void* letter)
{
    std::lock_guard lock(gRanLock);
    gRan += *static_cast<char*>(letter);
}

std::string TakeRan()
{
    std::lock_guard lock(gRanLock);
    return std::exchange(gRan, {});
}

void SetFlag(void* flag) { *static_cast<std::atomic<bool>*>(flag) = true; }

class OccurrenceTest : public testing::Test {
protected:
    OccurrenceTest()
    {
        EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        EXPECT_EQ(ThEventCreate(&m_fired, 0, 0), kNoErr);
        // Called when a handler of this thread's group fires, not to run callbacks but to say that
        // some are waiting; ProcessAfter relies on the signal.
        EXPECT_EQ(SetThreadGroupProc(OwnIndex(), [](void* event) { ThEventSignal(static_cast<ThEvent>(event)); }, m_fired), kNoErr);
        m_occurrence = AllocOccur();
    }
    ~OccurrenceTest()
    {
        HoldClock(false);
        OccurrenceManagerService()->Uninit();
        // Goes last, because the group procedure may signal it until the manager has stopped.
        ThEventDestroy(m_fired);
    }

    static int32_t OwnIndex() { return ThThreadGetIndex(nullptr); }
    uint32_t Handler(char letter, uint32_t occurrence) { return AllocOccurHdlr(occurrence, Note, &gLetters[letter - 'a']); }
    uint32_t Handler(char letter) { return Handler(letter, m_occurrence); }

    std::string Process()
    {
        ProcessThreadOccurrences();
        return TakeRan();
    }
    // Advances the clock by that time, and waits until the timer has fired something for this thread.
    std::string ProcessAfter(uint32_t ms)
    {
        AwaitTimedWaits(1);  // waits until the timer knows the next deadline
        // Drops a signal left by an earlier firing, which would end the wait below before the
        // clock's effect is seen.
        ThEventReset(m_fired);
        AdvanceClock(ms);
        EXPECT_EQ(ThEventWait(m_fired), kNoErr);
        return Process();
    }
    // Like ProcessAfter, for a time in which nothing may fire: waits until the timer has seen the new time and waits again.
    std::string ProcessQuietly(uint32_t ms)
    {
        AwaitTimedWaits(1);
        AdvanceClock(ms);
        AwaitTimedWaits(1);
        return Process();
    }

    ThEvent m_fired;
    uint32_t m_occurrence;
};

// Programs use the largest number for "very long". Such a wait must not delay others.
TEST_F(OccurrenceTest, AVeryLongTimeHoldsUpNoOther)
{
    const uint32_t late = AllocOccur();
    EXPECT_EQ(OnOccurrence(Handler('a'), 1) | OnOccurrence(Handler('b', late), 1), kNoErr);
    EXPECT_EQ(OnOccurrenceWithTimeout(Handler('c', late), 1, INT32_MAX), kNoErr);
    EXPECT_EQ(OccurAtTime(late, MilliSecs() + INT32_MAX), kNoErr);
    // A time already past counts at once: Process finds a without waiting, whatever far deadlines
    // were set before.
    EXPECT_EQ(OccurAtTime(m_occurrence, MilliSecs() - 1000), kNoErr);
    EXPECT_EQ(Process(), "a");
    EXPECT_EQ(DeallocOccur(late), kNoErr);
    EXPECT_EQ(Process().size(), 2u);
}

TEST_F(OccurrenceTest, CallbacksRunOnTheArmingThreadsGroup)
{
    uint32_t a = Handler('a');
    EXPECT_EQ(OnOccurrence(a, 0), kNoErr);
    std::thread([this] { EXPECT_EQ(Occur(m_occurrence), kNoErr); }).join();
    EXPECT_EQ(TakeRan(), "");
    EXPECT_TRUE(OccurrencesPending(OwnIndex()));
    EXPECT_EQ(ThEventWait(m_fired), kNoErr);
    EXPECT_EQ(Process(), "a");
    EXPECT_FALSE(OccurrencesPending(OwnIndex()));
    EXPECT_FALSE(HandlerTimedOut(a));
    // One arming gives one firing, so without a new OnOccurrence this sets off nothing.
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(Process(), "");
}

TEST_F(OccurrenceTest, WhatHappenedBeforeArmingCountsUnlessItIsReset)
{
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    uint32_t a = Handler('a');
    // With 0 an occurrence set before the arming counts, and the callback runs inside this very
    // call, before any pass.
    EXPECT_EQ(OnOccurrence(a, 0), kNoErr);
    EXPECT_EQ(TakeRan(), "a");
    // The same setting does not count twice, so the handler now really waits for the next one.
    EXPECT_EQ(OnOccurrence(a, 0), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(Process(), "a");
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    // With 1 whatever was set earlier is forgotten, and it takes a new Occur to fire.
    EXPECT_EQ(OnOccurrence(a, 1), kNoErr);
    EXPECT_EQ(Process(), "");
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(Process(), "a");
}

TEST_F(OccurrenceTest, OnlyStrictHandlersFireForEachOccur)
{
    uint32_t plain = Handler('a'), strict = AllocOccurHdlrStrict(m_occurrence, Note, &gLetters[1]);
    for (uint32_t handler : {plain, strict})
        EXPECT_EQ(OnOccurrence(handler, 0), kNoErr);
    for (int i = 0; i < 3; i++)
        EXPECT_EQ(Occur(m_occurrence), kNoErr);
    std::string ran = Process();
    // Arms more often than there are settings left. The strict handler catches up on the two it
    // missed, which makes 3, while for the plain one the three settings count as one.
    for (int i = 0; i < 5; i++)
        for (uint32_t handler : {plain, strict})
            EXPECT_EQ(OnOccurrence(handler, 0), kNoErr);
    ran += Process();
    EXPECT_EQ(std::count(ran.begin(), ran.end(), 'a'), 1);
    EXPECT_EQ(std::count(ran.begin(), ran.end(), 'b'), 3);
}

TEST_F(OccurrenceTest, HandlersBindLaterAndElsewhere)
{
    // Made with 0, the handler is bound to nothing until BindOccurHdlr gives it an occurrence.
    uint32_t other = AllocOccur(), a = Handler('a', 0);
    EXPECT_EQ(BindOccurHdlr(a, m_occurrence, Note, &gLetters[0]), kNoErr);
    EXPECT_EQ(OnOccurrence(a, 1), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(Process(), "a");
    EXPECT_EQ(BindOccurHdlr(a, other, Note, &gLetters[1]), kNoErr);
    EXPECT_EQ(OnOccurrence(a, 1), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(Process(), "");
    EXPECT_EQ(Occur(other), kNoErr);
    EXPECT_EQ(Process(), "b");
    EXPECT_EQ(BindOccurHdlr(a, 0, Note, &gLetters[2]), kNoErr);
    // Bound to nothing, the arming reports an error and yet runs the callback at once, so a waiter
    // is still woken.
    EXPECT_EQ(OnOccurrence(a, 1), kOccurGoneErr);
    EXPECT_EQ(TakeRan(), "c");
}

TEST_F(OccurrenceTest, FiresItsHandlersWhenItGoes)
{
    uint32_t armed = Handler('a'), idle = Handler('b'), cancelled = Handler('c');
    EXPECT_EQ(OnOccurrence(armed, 1), kNoErr);
    EXPECT_EQ(OnOccurrence(cancelled, 1), kNoErr);
    EXPECT_EQ(DeallocOccur(m_occurrence), kNoErr);
    EXPECT_FALSE(IsOccurrence(m_occurrence));
    // Reports an error now that the occurrence is gone, but still withdraws the firing: c is
    // missing from the pass below.
    EXPECT_EQ(CancelOnOccur(cancelled), kArgErr);
    EXPECT_EQ(Process(), "a");
    // Counts as timed out, because the firing did not come from a setting of the occurrence.
    EXPECT_TRUE(HandlerTimedOut(armed));
    EXPECT_EQ(OnOccurrence(idle, 0), kOccurGoneErr);
    EXPECT_EQ(TakeRan(), "b");
    EXPECT_TRUE(HandlerTimedOut(idle));
}

TEST_F(OccurrenceTest, RefusesStaleCookies)
{
    uint32_t stale = AllocOccur(), handler = Handler('a');
    EXPECT_EQ(DeallocOccur(stale), kNoErr);
    EXPECT_EQ(DeallocOccurHdlr(handler), kNoErr);
    for (uint32_t cookie : {0u, stale, 0xFFFFFFFFu}) {
        EXPECT_EQ(Occur(cookie), kArgErr);
        EXPECT_EQ(DeallocOccur(cookie), kArgErr);
        EXPECT_EQ(OccurAtTime(cookie, 1), kArgErr);
        EXPECT_EQ(CancelOccurAtTime(cookie), kArgErr);
        EXPECT_FALSE(IsOccurrence(cookie));
        EXPECT_EQ(OccurIfValid(cookie), cookie);
    }
    for (uint32_t cookie : {0u, handler}) {
        EXPECT_EQ(OnOccurrence(cookie, 0), kArgErr);
        EXPECT_EQ(BindOccurHdlr(cookie, m_occurrence, Note, nullptr), kArgErr);
        EXPECT_EQ(CancelOnOccur(cookie), kArgErr);
        EXPECT_EQ(FireOccurHdlr(cookie), kArgErr);
        EXPECT_EQ(DeallocOccurHdlr(cookie), kArgErr);
        EXPECT_FALSE(HandlerTimedOut(cookie));
    }
}

TEST_F(OccurrenceTest, CancellingForgetsAFiringWhoseCallbackHasNotBegun)
{
    uint32_t a = Handler('a');
    EXPECT_EQ(OnOccurrence(a, 1), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    // The handler has already fired, but its callback waits for a pass; cancelling takes it back
    // out.
    EXPECT_EQ(CancelOnOccur(a), kNoErr);
    EXPECT_EQ(Process(), "");
    EXPECT_EQ(OnOccurrence(a, 0), kNoErr);
    EXPECT_EQ(FireOccurHdlr(a), kNoErr);
    // The second firing finds the handler no longer armed, so one arming still runs the callback
    // once.
    EXPECT_EQ(FireOccurHdlr(a), kNoErr);
    EXPECT_EQ(Process(), "a");
    // A firing by hand is reported like a timeout, since no setting of the occurrence caused it.
    EXPECT_TRUE(HandlerTimedOut(a));
}

// To stop a waiting clump, the engine sets a mark and then fires the handler. The handler may not be armed yet at that moment.
TEST_F(OccurrenceTest, AStopWakesWhoeverWaitsNowOrLater)
{
    const struct { const char* name; uint8_t before, meanwhile; const char* ran; } cases[] = {
        {"never stopped", 0, 0, ""}, {"before", 1, 1, "a"}, {"while it waits", 0, 1, "a"},
    };
    const uint32_t handler = Handler('a');
    for (const auto& c : cases) {
        uint8_t mark = 0;
        const auto stop = [&](uint8_t with) {
            // The mark goes first: an arming that follows sees it, and one that came earlier is
            // reached by the firing. The other order would leave a gap between the two.
            mark = with;
            if (mark)
                (void)FireOccurHdlr(handler);
        };
        stop(c.before);
        EXPECT_EQ(OnOccurrenceOrStop(handler, 1, &mark), kNoErr) << c.name;
        stop(c.meanwhile);
        EXPECT_EQ(Process(), c.ran) << c.name;
        EXPECT_EQ(HandlerTimedOut(handler), c.ran[0] != 0) << c.name;
        EXPECT_EQ(CancelOnOccur(handler), kNoErr);
    }
}

TEST_F(OccurrenceTest, ReportsMissingCallbacks)
{
    DebugLines lines;
    uint32_t handler = Handler('a');
    EXPECT_EQ(OnOccurrence(handler, 1), kNoErr);
    // Takes the callback away while the handler stays armed. The occurrence still fires it, and
    // the pass skips the call with a warning instead of calling null.
    EXPECT_EQ(BindOccurHdlr(handler, m_occurrence, nullptr, nullptr), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    ProcessThreadOccurrences();
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
        {kDWarn, "ARMED AND DANGEROUS! This occurrence is about to fire with a NULL callback proc!"},
        {kDWarn, "NULL callback for occurrence handler " + std::to_string(handler) + "; skipped call"}}));
    Handler('a');
    AllocOccurHdlr(m_occurrence, nullptr, nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Setting NULL callback proc"}}));
}

// -- Time

TEST_F(OccurrenceTest, TimeoutsFireWhenTheClockReachesThem)
{
    HoldClock(true);
    uint32_t a = Handler('a'), b = Handler('b'), c = Handler('c'), d = Handler('d');
    EXPECT_EQ(OnOccurrenceWithTimeout(a, 1, 50), kNoErr);
    EXPECT_EQ(OnOccurrenceWithTimeout(b, 1, 50), kNoErr);
    EXPECT_EQ(OnOccurrenceWithTimeout(c, 1, 20), kNoErr);
    // A timeout of -1 means none, so d outlasts the other deadlines and waits for the occurrence.
    EXPECT_EQ(OnOccurrenceWithTimeout(d, 1, -1), kNoErr);
    // The deadlines are met exactly: 19 is quiet, 20 brings c, 49 is quiet, and 50 brings a and b.
    EXPECT_EQ(ProcessQuietly(19), "");
    EXPECT_EQ(ProcessAfter(1), "c");
    EXPECT_EQ(ProcessQuietly(29), "");
    EXPECT_EQ(ProcessAfter(1), "ba");  // fired in the order of arming; the last one fired runs first
    EXPECT_TRUE(HandlerTimedOut(a));
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(Process(), "d");

    EXPECT_EQ(OnOccurrenceWithTimeout(a, 1, 50), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(Process(), "a");
    EXPECT_FALSE(HandlerTimedOut(a));
    // A timeout of 0 has passed already when the handler is armed, so the pass finds it without
    // moving the clock.
    EXPECT_EQ(OnOccurrenceWithTimeout(a, 1, 0), kNoErr);
    EXPECT_EQ(Process(), "a");
    EXPECT_TRUE(HandlerTimedOut(a));
    EXPECT_EQ(OnOccurrence(a, 1), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(Process(), "a");
    EXPECT_FALSE(HandlerTimedOut(a));
    // The last setting has been used up by the firing before, so even with 0 nothing runs.
    EXPECT_EQ(OnOccurrence(a, 0), kNoErr);
    EXPECT_EQ(Process(), "");
}

TEST_F(OccurrenceTest, AnArmingWithoutTimeoutReplacesOneWith)
{
    HoldClock(true);
    uint32_t a = Handler('a'), b = Handler('b');
    EXPECT_EQ(OnOccurrenceWithTimeout(a, 1, 10), kNoErr);
    // Arming anew must also drop the deadline at 10; otherwise moving the clock by 20 would bring
    // an a as well.
    EXPECT_EQ(OnOccurrence(a, 1), kNoErr);
    EXPECT_EQ(OnOccurrenceWithTimeout(b, 1, 20), kNoErr);
    EXPECT_EQ(ProcessAfter(20), "b");
}

TEST_F(OccurrenceTest, OccursAtItsTimeAcrossTheClocksWrap)
{
    HoldClock(true);
    // Puts the clock 20 before the wrap of its 32 bits: now is 4294967276, now + 5 is 4294967281,
    // still before it, and now + 30 comes out as 10. Comparing times as plain numbers would take
    // 10 for long past.
    AdvanceClock(-20 - MilliSecs());
    uint32_t occurrences[3], now = MilliSecs();
    for (int i = 0; i < 3; i++) {
        occurrences[i] = AllocOccur();
        EXPECT_EQ(OnOccurrence(Handler('a' + i, occurrences[i]), 1), kNoErr);
        EXPECT_EQ(OccurAtTime(occurrences[i], now + 5), kNoErr);
    }
    // A new time replaces the one set before, so nothing happens at now + 5.
    EXPECT_EQ(OccurAtTime(occurrences[0], now + 30), kNoErr);
    EXPECT_EQ(OccurAtTime(occurrences[1], now + 30), kNoErr);
    EXPECT_EQ(CancelOccurAtTime(occurrences[2]), kNoErr);
    EXPECT_EQ(ProcessQuietly(29), "");
    EXPECT_EQ(ProcessAfter(1), "ab");  // the later call is set first, and the last one fired runs first
    // Cancelling the time left the handler armed, and a time equal to the present counts as
    // reached.
    EXPECT_EQ(OccurAtTime(occurrences[2], MilliSecs()), kNoErr);
    EXPECT_EQ(Process(), "c");
}

TEST_F(OccurrenceTest, OccurWaitRunsOnceAfterItsLastStart)
{
    HoldClock(true);
    OccurWait wait;
    OccurWaitInit(&wait);
    EXPECT_EQ(OccurWaitStart(&wait, 1), kNoOccurWaitErr);
    EXPECT_EQ(OccurWaitCreate(&wait, nullptr, nullptr), kArgErr);
    EXPECT_EQ(OccurWaitCreate(&wait, Note, &gLetters[0]), kNoErr);
    EXPECT_EQ(OccurWaitCreate(&wait, Note, &gLetters[0]), kNoErr);
    EXPECT_EQ(OccurWaitStart(&wait, 100), kNoErr);
    EXPECT_EQ(ProcessQuietly(60), "");
    // Starts again from here: the first deadline, 40 away, passes unnoticed within the 99 below,
    // and the callback comes 100 after this call.
    EXPECT_EQ(OccurWaitStart(&wait, 100), kNoErr);
    EXPECT_EQ(ProcessQuietly(99), "");
    EXPECT_EQ(ProcessAfter(1), "a");
    EXPECT_EQ(OccurWaitStart(&wait, 10), kNoErr);
    // A start with -1 calls off the one pending, or its a would come within the 20 below.
    EXPECT_EQ(OccurWaitStart(&wait, -1), kNoErr);
    uint32_t later = Handler('b');
    EXPECT_EQ(OnOccurrenceWithTimeout(later, 1, 20), kNoErr);
    EXPECT_EQ(ProcessAfter(20), "b");
    uint32_t occurrence = wait.occurrence;
    OccurWaitDispose(&wait);
    EXPECT_FALSE(IsOccurrence(occurrence));
}

// -- Groups

TEST_F(OccurrenceTest, EachGroupRunsItsOwnAndIsSignalledForEachHandler)
{
    std::atomic<int> signals{0};
    ThEvent armed, set;
    ASSERT_EQ(ThEventCreate(&armed, 0, 0), kNoErr);
    ASSERT_EQ(ThEventCreate(&set, 0, 0), kNoErr);
    uint32_t a = Handler('a'), b = Handler('b'), c = Handler('c');
    // Arms b and c from a thread with a group of its own. It waits for set before its pass, as
    // gRan is shared and the main thread must take its own letter first.
    EngineThread thread([&] {
        EXPECT_EQ(SetThreadGroupProc(OwnIndex(), [](void* count) { ++*static_cast<std::atomic<int>*>(count); }, &signals), kNoErr);
        EXPECT_EQ(OnOccurrence(b, 1), kNoErr);
        EXPECT_EQ(OnOccurrence(c, 1), kNoErr);
        ThEventSignal(armed);
        ThEventWait(set);
        EXPECT_EQ(Process(), "bc");
        EXPECT_EQ(SetThreadGroupProc(OwnIndex(), nullptr, nullptr), kNoErr);
    });
    ThEventWait(armed);
    EXPECT_EQ(OnOccurrence(a, 1), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    // One signal for each of b and c, given before Occur returns; a belongs to the other group.
    EXPECT_EQ(signals, 2);
    EXPECT_EQ(Process(), "a");
    ThEventSignal(set);
    thread.Join();
    ThEventDestroy(armed);
    ThEventDestroy(set);
}

TEST_F(OccurrenceTest, LinkedThreadsShareTheRootsGroup)
{
    EXPECT_EQ(LinkThreadGroup(1003, 1001), kNoErr);
    EXPECT_EQ(LinkThreadGroup(1005, 1003), kNoErr);
    // The links form a chain, own thread to 1005 to 1003 to 1001, so what this thread arms is
    // found at 1001.
    EXPECT_EQ(LinkThreadGroup(OwnIndex(), 1005), kNoErr);
    EXPECT_EQ(LinkThreadGroup(0, 2048), kArgErr);
    EXPECT_EQ(LinkThreadGroup(-1, 0), kArgErr);
    EXPECT_EQ(SetThreadGroupProc(2048, nullptr, nullptr), kArgErr);
    EXPECT_EQ(OnOccurrence(Handler('a'), 1), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_TRUE(OccurrencesPending(1001));
    ProcessOccurrences(1001);
    EXPECT_EQ(TakeRan(), "a");

    EXPECT_EQ(LinkThreadGroup(1005, 1005), kNoErr);  // as if another thread had that number now
    // Linked to itself, 1005 is a root again, so this thread's handlers now go there and no longer
    // to 1001.
    EXPECT_EQ(LinkThreadGroup(OwnIndex(), 1005), kNoErr);
    EXPECT_EQ(OnOccurrence(Handler('b'), 1), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_FALSE(OccurrencesPending(1001));
    ProcessOccurrences(1005);
    EXPECT_EQ(TakeRan(), "b");
}

TEST_F(OccurrenceTest, ThreadsWithoutARecordAreServedByWhoeverSets)
{
    uint32_t a = Handler('a'), b = Handler('b');
    // Armed from a plain std::thread, the callbacks have no pass to wait for: they run inside
    // FireOccurHdlr and Occur, on the thread that calls these.
    std::thread([=] {
        EXPECT_EQ(OnOccurrence(a, 1), kNoErr);
        EXPECT_EQ(OnOccurrence(b, 1), kNoErr);
    }).join();
    EXPECT_EQ(FireOccurHdlr(b), kNoErr);
    EXPECT_EQ(TakeRan(), "b");
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(TakeRan(), "a");
}

// -- Removal while callbacks run

struct SlowCallback {
    SlowCallback() { EXPECT_EQ(ThEventCreate(&begun, 0, 0), kNoErr); EXPECT_EQ(ThEventCreate(&goOn, 0, 0), kNoErr); }
    ~SlowCallback() { ThEventDestroy(begun); ThEventDestroy(goOn); }
    // Signals begun, waits for goOn and then yields a hundred times before setting ended. The
    // delay gives a caller that fails to wait a good chance of seeing ended still false.
    static void Run(void* self)
    {
        auto* callback = static_cast<SlowCallback*>(self);
        ThEventSignal(callback->begun);
        ThEventWait(callback->goOn);
        for (int i = 0; i < 100; i++)
            std::this_thread::yield();
        callback->ended = true;
    }
    ThEvent begun, goOn;
    std::atomic<bool> ended{false};
};

TEST_F(OccurrenceTest, ACallbackMayOutliveItsCancellationButNotTheWaitForIt)
{
    SlowCallback callback;
    uint32_t handler = AllocOccurHdlr(m_occurrence, SlowCallback::Run, &callback);
    EngineThread thread([&] {
        EXPECT_EQ(OnOccurrence(handler, 1), kNoErr);
        EXPECT_EQ(Occur(m_occurrence), kNoErr);
        ProcessThreadOccurrences();
    });
    ThEventWait(callback.begun);
    // Returns while the callback is still running; if it waited, the test would hang, as goOn is
    // signalled later.
    EXPECT_EQ(CancelOnOccur(handler), kNoErr);
    EXPECT_FALSE(callback.ended);
    ThEventSignal(callback.goOn);
    WaitForOccurCallback(handler);
    EXPECT_TRUE(callback.ended);
    EXPECT_EQ(DeallocOccurHdlr(handler), kNoErr);
}

TEST_F(OccurrenceTest, AGroupsOldProcedureHasEndedOnceItIsReplaced)
{
    SlowCallback procedure;
    int32_t own = OwnIndex();
    EXPECT_EQ(SetThreadGroupProc(own, SlowCallback::Run, &procedure), kNoErr);
    EXPECT_EQ(OnOccurrence(Handler('a'), 1), kNoErr);
    std::thread setter([this] { EXPECT_EQ(Occur(m_occurrence), kNoErr); });
    ThEventWait(procedure.begun);
    // Comes before the replacement, which waits for the running procedure and would otherwise not
    // return.
    ThEventSignal(procedure.goOn);
    EXPECT_EQ(SetThreadGroupProc(own, nullptr, nullptr), kNoErr);
    EXPECT_TRUE(procedure.ended);
    setter.join();
}

// A callback that throws, for example for lack of memory, counts as ended, and the main loop goes on.
TEST_F(OccurrenceTest, ACallbackThatThrowsHasEnded)
{
    const TimeLimit limit;
    const uint32_t handler = AllocOccurHdlr(m_occurrence, [](void*) { throw std::bad_alloc(); }, nullptr);
    EXPECT_EQ(OnOccurrence(handler, 1) | OnOccurrence(Handler('a'), 1), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_THROW(ProcessThreadOccurrences(), std::bad_alloc);
    WaitForOccurCallback(handler);
    // Asked from a second thread too, since a thread that waits for its own running callback is
    // let through.
    EngineThread([=] { WaitForOccurCallback(handler); });
    EXPECT_EQ(Process(), "a") << "after an error the other handlers must still be called";
}

TEST_F(OccurrenceTest, CallbacksMayFreeTheirOwnHandler)
{
    static uint32_t handler;
    handler = AllocOccurHdlr(m_occurrence, [](void* occurrence) {
        // A wait from inside the callback must return at once, or the callback would wait for its
        // own end.
        WaitForOccurCallback(handler);
        EXPECT_EQ(DeallocOccurHdlr(handler), kNoErr);
        EXPECT_EQ(DeallocOccur(*static_cast<uint32_t*>(occurrence)), kNoErr);
    }, &m_occurrence);
    EXPECT_EQ(OnOccurrence(handler, 1), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    ProcessThreadOccurrences();
    EXPECT_EQ(OnOccurrence(handler, 1), kArgErr);
}

// Each callback waits for another thread that uses the occurrence manager. If a lock were held meanwhile, the test would hang.
TEST_F(OccurrenceTest, NoLockIsHeldWhileACallbackRuns)
{
    auto useElsewhere = [](void* ran) {
        std::thread([] {
            uint32_t occurrence = AllocOccur();
            EXPECT_EQ(OccurAtTime(occurrence, MilliSecs() + 100000), kNoErr);
            EXPECT_EQ(Occur(occurrence), kNoErr);
            EXPECT_EQ(DeallocOccur(occurrence), kNoErr);
        }).join();
        ++*static_cast<std::atomic<int>*>(ran);
    };
    std::atomic<int> ran{0};
    uint32_t handler = AllocOccurHdlr(m_occurrence, useElsewhere, &ran);
    EXPECT_EQ(SetThreadGroupProc(OwnIndex(), useElsewhere, &ran), kNoErr);
    EXPECT_EQ(OnOccurrence(handler, 1), kNoErr);
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(ran, 1);  // called by the group's signal
    ProcessThreadOccurrences();
    EXPECT_EQ(ran, 2);
    // No handler is armed, so this runs nothing; the setting is kept for the arming on the next
    // line.
    EXPECT_EQ(Occur(m_occurrence), kNoErr);
    EXPECT_EQ(OnOccurrence(handler, 0), kNoErr);
    EXPECT_EQ(ran, 3);  // called at once, as the occurrence is already set
    // The thread that arms has ended by the time ran is polled, so no pass of its own is left to
    // run the callback.
    std::thread([=] { EXPECT_EQ(OnOccurrenceWithTimeout(handler, 1, 1), kNoErr); }).join();
    while (ran < 4)     // called on the timer's thread
        std::this_thread::yield();
}

// -- The interrupt path

TEST_F(OccurrenceTest, InterruptsWaitForTheNextPass)
{
    static int resets;
    resets = 0;
    SetResetCountDownRegCallback([] { resets++; });
    EXPECT_EQ(OnOccurrence(Handler('a'), 1), kNoErr);
    EXPECT_EQ(InterruptSafeOccur(m_occurrence), kNoErr);
    // Makes 2045 posts in all, counting the one above, but m_occurrence takes up room just once: a
    // number that is already waiting is not stored again.
    for (uint32_t other = 1; other <= 1022; other++) {
        ASSERT_EQ(InterruptSafeOccur(other), kNoErr);
        ASSERT_EQ(InterruptSafeOccur(m_occurrence), kNoErr);
    }
    EXPECT_EQ(resets, 10);
    EXPECT_EQ(InterruptSafeOccur(5000), kOccurRingFullErr);
    // Full for new numbers, the ring still accepts one that is already waiting.
    EXPECT_EQ(InterruptSafeOccur(1022), kNoErr);
    EXPECT_TRUE(OccurrencesPending(OwnIndex()));
    EXPECT_EQ(Process(), "a");
    EXPECT_FALSE(OccurrencesPending(OwnIndex()));
    EXPECT_EQ(InterruptSafeOccur(5000), kNoErr);
    SetResetCountDownRegCallback(nullptr);
}

// Four threads post and process interrupts at once. If a post were lost, its thread would wait for ever.
TEST_F(OccurrenceTest, NoInterruptIsLost)
{
    auto postAndWait = [] {
        std::atomic<bool> done;
        uint32_t occurrence = AllocOccur(), handler = AllocOccurHdlr(occurrence, SetFlag, &done);
        for (int i = 0; i < 500; i++) {
            done = false;
            EXPECT_EQ(OnOccurrence(handler, 1), kNoErr);
            EXPECT_EQ(InterruptSafeOccur(occurrence), kNoErr);
            // The callback runs in a pass of the thread that armed it, so each thread keeps making
            // passes until its own flag is set.
            while (!done)
                ProcessThreadOccurrences();
        }
        EXPECT_EQ(DeallocOccurHdlr(handler), kNoErr);
        EXPECT_EQ(DeallocOccur(occurrence), kNoErr);
    };
    EngineThread a(postAndWait), b(postAndWait), c(postAndWait), d(postAndWait);
}

TEST_F(OccurrenceTest, StoppingReportsWhatIsLeft)
{
    DebugLines lines;
    Handler('a');
    Handler('b');
    OccurrenceManagerService()->Uninit();
    auto reported = lines.Take();
    ASSERT_GE(reported.size(), 2u);
    // The one occurrence is the fixture's, the two handlers are those made above.
    EXPECT_EQ(reported[0], (DebugLine{kDPrintf, "UninitOccurrences: 1 leftover occurrences"}));
    EXPECT_EQ(reported[1], (DebugLine{kDPrintf, "UninitOccurrences: 2 leftover occurrence handlers"}));
    EXPECT_EQ(AllocOccur(), 0u);
    EXPECT_EQ(Occur(m_occurrence), kArgErr);
    // Takes the number without looking it up, even now; the pass that follows must cope with it.
    EXPECT_EQ(InterruptSafeOccur(m_occurrence), kNoErr);
    ProcessThreadOccurrences();
    // Starts the manager again, so that the fixture's destructor has a running one to stop.
    EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
    m_occurrence = AllocOccur();
    EXPECT_NE(m_occurrence, 0u);
}

}  // namespace
