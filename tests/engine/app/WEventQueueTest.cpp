/*
 * Checks the rules of a started engine's event queue on order, uniqueness, holding back, purging
 * and lack of memory. Events go in through PostEvent, WPostProcEvent, WPostCodeEvent or
 * WPostUserProc. WGetNextEvent takes out one and leaves its handling to the caller, while
 * WDispatchQueuedEvents hands the queued ones to their procedures. Those procedures are plain
 * functions or lambdas without captures, so they share data with a test through statics such as
 * gCalled, which Record fills and which tests clear before they read it.
 */
#include "engine/support/StartedEngine.h"
#include "app/events/MainEvents.h"
#include "app/events/MainLoop.h"
#include "app/events/PostEvents.h"
#include "components/IJQMain.h"
#include "core/memory/AllocTracker.h"
#include "core/memory/LettingGo.h"
#include "core/threads/Lock.h"
#include "support/DebugLines.h"
#include "support/Sequences.h"
#include <semaphore>
#include <thread>

namespace {

using WEventQueue = StartedEngine;

// The event goes to wAPPWIND, so a procedure set with WSetEventProc(wAPPWIND, ...) receives it on
// dispatch. The data travels in data[0], where the thread test sums it up.
WEvent AppEvent(int32_t what, uint32_t data = 0)
{
    WEvent event;
    event.what = what;
    event.window = wAPPWIND;
    event.data[0] = data;
    return event;
}

// Empties the queue without running any procedure. Entries that are held back or filtered out stay
// in it, because WGetNextEvent returns false when only such entries are left.
std::vector<int32_t> TakeAll()
{
    std::vector<int32_t> taken;
    for (WEvent event; WGetNextEvent(&event);)
        taken.push_back(event.what);
    return taken;
}

std::vector<uintptr_t> gCalled;
// The pointer is kept as a plain number and not dereferenced, so tests may pass 1 or 330 in place
// of an address.
void Record(void* a, void*, void*, void*) { gCalled.push_back(uintptr_t(a)); }
void* Arg(uintptr_t number) { return reinterpret_cast<void*>(number); }

TEST_F(WEventQueue, TakesBackTheCallsAboutOneObject)
{
    gCalled.clear();
    IJQMain& main = Component<IJQMain>::Get();
    for (uintptr_t object : {1, 2, 1, 3})
        EXPECT_EQ(main.WPostUserProc({.proc = Record, .args = {reinterpret_cast<void*>(object)}}), kNoErr);
    // Procedure and first argument must both match: of the objects 1, 2, 1, 3 two entries go. A
    // null procedure isn't a wildcard, so the next purge removes nothing and object 2 stays.
    EXPECT_EQ(main.PurgePostedProcs(Record, reinterpret_cast<void*>(1)), 2);
    EXPECT_EQ(main.PurgePostedProcs(nullptr, reinterpret_cast<void*>(2)), 0);
    // WGetNextEvent doesn't run posted calls, so the loop makes them itself.
    for (WEvent event; WGetNextEvent(&event);)
        event.call.proc(event.call.args[0], nullptr, nullptr, nullptr);
    EXPECT_EQ(gCalled, (std::vector<uintptr_t>{2, 3}));
}

}  // namespace

TEST_F(WEventQueue, GivesEventsInTheOrderOfPosting)
{
    EXPECT_EQ(PostEvent(AppEvent(101), false, 0), 0);
    WEvent noWindow = AppEvent(102);
    // An event without a window is accepted and comes out addressed to the application's real
    // window.
    noWindow.window = nullptr;
    EXPECT_EQ(PostEvent(noWindow, false, 0), 0);
    EXPECT_EQ(WCountReadyEvents(), 2);

    WEvent event;
    ASSERT_TRUE(WGetNextEvent(&event));
    EXPECT_EQ(event.what, 101);
    ASSERT_TRUE(WGetNextEvent(&event));
    EXPECT_EQ(event.window, WRealWind(wAPPWIND, 0));
    EXPECT_FALSE(WGetNextEvent(&event));
}

TEST_F(WEventQueue, QueuesEqualUniqueEventsOnce)
{
    static int dropped;
    auto post = [](uintptr_t argument) {
        // The last argument is called for an entry that the queue doesn't take. The third post
        // equals the first, so it is dropped, yet it still returns 0: for the poster a duplicate
        // is no error.
        return WPostProcEvent(Record, true, 0, 0, Arg(argument), nullptr, nullptr, nullptr, nullptr, [](void*, void*) { dropped++; });
    };
    EXPECT_EQ(post(1), 0);
    EXPECT_EQ(post(2), 0);
    EXPECT_EQ(post(1), 0);
    EXPECT_EQ(dropped, 1);
    EXPECT_EQ(WPurgePostedProcEvents(Record, Arg(1)), 1);
    gCalled.clear();
    WDispatchQueuedEvents();
    EXPECT_EQ(gCalled, std::vector<uintptr_t>{2});
}

TEST_F(WEventQueue, TellsUniqueCommandsApartByAllArguments)
{
    for (uint32_t i = 0; i < 8; i++) {
        uint32_t args[8] = {};
        // i / 2 gives 0, 0, 1, 1, 2, 2, 3, 3, so eight posts leave four entries. They differ only
        // in args[6], which a comparison of just the first arguments would miss.
        args[6] = i / 2;
        EXPECT_EQ(WPostCodeEvent(wAPPWIND, CodeEvent(99), args, true, 0, kPostAnyLevel), 0);
    }
    EXPECT_EQ(WCountReadyEvents(), 4);

    static std::vector<uint32_t> seen;
    seen.clear();
    WSetEventProc(wAPPWIND, JQMainEventProc);
    RegisterCodeHandler(CodeEvent(99), [](const uint32_t args[8]) { seen.push_back(args[6]); });
    WDispatchQueuedEvents();
    RegisterCodeHandler(CodeEvent(99), nullptr);
    EXPECT_EQ(seen, (std::vector<uint32_t>{0, 1, 2, 3}));
}

TEST_F(WEventQueue, LeavesWhatIsPostedMeanwhileForTheNextCall)
{
    static int32_t handled;
    handled = 0;
    // Each handled event posts itself again. A dispatch that also took new entries would never
    // end; this one handles the two that were there at its start, so the count goes 2, then 4.
    WSetEventProc(wAPPWIND, [](WEvent* event, int32_t) { return handled++, PostEvent(*event, false, 0); });
    PostEvent(AppEvent(250), false, 0);
    PostEvent(AppEvent(251), false, 0);
    for (int32_t expected : {2, 4}) {
        WDispatchQueuedEvents();
        EXPECT_EQ(handled, expected);
    }
    // Two events posted by the last dispatch are still queued and are thrown away here.
    TakeAll();
}

TEST_F(WEventQueue, KeepsWhatIsHeldBack)
{
    static bool hold;
    hold = true;
    gCalled.clear();
    // A nonzero answer from the last procedure holds the entry back. The entry behind it may
    // overtake it, which is why the order of calls is 2, 1.
    WPostProcEvent(Record, false, 0, 0, Arg(1), nullptr, nullptr, nullptr, [](void*, void*, void*, void*) { return int32_t(hold); });
    WPostProcEvent(Record, false, 0, 0, Arg(2));
    WDispatchQueuedEvents();
    EXPECT_FALSE(WIsEventReady());  // or the main loop would spin
    hold = false;
    EXPECT_TRUE(WIsEventReady());
    WDispatchQueuedEvents();
    EXPECT_EQ(gCalled, (std::vector<uintptr_t>{2, 1}));

    // Nonzero from the filter skips an entry but doesn't remove it: 201 comes out as soon as the
    // filter is gone.
    WSetEventFilterProc([](const WQEvent* entry) { return int32_t(entry->event.what == 201); });
    PostEvent(AppEvent(201), false, 0);
    PostEvent(AppEvent(202), false, 0);
    EXPECT_EQ(TakeAll(), std::vector<int32_t>{202});
    WSetEventFilterProc(nullptr);
    EXPECT_EQ(TakeAll(), std::vector<int32_t>{201});
}

// A poster may need a lock under which other threads post.
TEST_F(WEventQueue, AsksPostersWithoutItsLock)
{
    static Lock<"poster"> lock;
    const WHoldProc hold = [](void*, void*, void*, void*) {
        // The poster takes its lock first and then posts. If the queue asked this question while
        // holding its own lock, the two locks would be taken in both orders, and two threads could
        // block each other.
        const std::lock_guard asked(lock);
        return 0;
    };
    gCalled.clear();
    {
        const std::lock_guard posts(lock);
        WPostProcEvent(Record, false, 0, 0, Arg(1), nullptr, nullptr, nullptr, hold);
    }
    EXPECT_TRUE(WIsEventReady());
    WDispatchQueuedEvents();
    EXPECT_EQ(gCalled, std::vector<uintptr_t>{1});
}

// The purge goes on with the entry at which it was.
TEST_F(WEventQueue, GivesNothingIfAPurgeBeginsWhileAPosterIsAsked)
{
    static std::binary_semaphore hasBegun(0), mayEnd(0);
    std::thread purges;
    // WGetNextEvent calls this while it looks for an event. It starts a purge on another thread
    // and returns only when that purge is inside its predicate, so the purge is surely under way
    // when the answer 0 arrives.
    const WHoldProc hold = [](void* thread, void*, void*, void*) {
        const WEventPredicate isUnwanted = [](const WEvent*, void*) {
            hasBegun.release();
            mayEnd.acquire();
            return 0;
        };
        *static_cast<std::thread*>(thread) = std::thread([=] { EXPECT_EQ(WPurgeEvents(isUnwanted, nullptr), 0); });
        hasBegun.acquire();
        return 0;
    };
    WPostProcEvent(Record, false, 0, 0, &purges, nullptr, nullptr, nullptr, hold);
    WEvent event;
    EXPECT_FALSE(WGetNextEvent(&event));
    // The predicate waits for this, so it has to come before the join. The purge then keeps the
    // entry, and the last line finds it still queued.
    mayEnd.release();
    purges.join();
    EXPECT_EQ(WPurgePostedProcEvents(Record, &purges), 1);
}

TEST_F(WEventQueue, PurgesWhileOthersPost)
{
    for (uint32_t i = 0; i < 6; i++)
        PostEvent(AppEvent(300 + int32_t(i)), false, 0);
    // The predicate posts 310 when it sees 300, and the purge reaches that new entry too. So 300,
    // 302, 304 and 310 go, which makes 4.
    int32_t removed = WPurgeEvents(
        [](const WEvent* event, void*) {
            WEvent none;
            EXPECT_FALSE(WGetNextEvent(&none));  // positions must stay while a purge runs
            if (event->what == 300)
                PostEvent(AppEvent(310), false, 0);
            return event->what % 2 == 0 ? 1 : 0;
        },
        nullptr);
    EXPECT_EQ(removed, 4);
    EXPECT_EQ(TakeAll(), (std::vector<int32_t>{301, 303, 305}));
}

// What an event owns is deleted with it.
TEST_F(WEventQueue, LetsOneOfTwoPurgesHaveAnEvent)
{
    PostEvent(AppEvent(330), false, 0);
    static int32_t inner;
    const auto purgeToo = [](const WEvent*, void*) -> int32_t {
        inner = WPurgeEventsOfType(WEventCode(330));
        return 1;
    };
    // The inner purge removes the entry while the outer one is still asking about it. The outer
    // one must then ignore its predicate's 1 and count 0, or the entry would be deleted twice.
    EXPECT_EQ(WPurgeEvents(purgeToo, nullptr), 0);
    EXPECT_EQ(inner, 1);
    EXPECT_EQ(TakeAll(), std::vector<int32_t>());
}

TEST_F(WEventQueue, GoesOnBehindAPredicateThatThrows)
{
    PostEvent(AppEvent(320), false, 0);
    EXPECT_THROW(WPurgeEvents([](const WEvent*, void*) -> int32_t { throw 1; }, nullptr), int);
    // WGetNextEvent gives nothing while a purge runs, so getting 320 shows that the exception has
    // ended the purge and kept the entry.
    EXPECT_EQ(TakeAll(), std::vector<int32_t>{320});
    std::thread([] { EXPECT_EQ(WCountReadyEvents(), 0); }).join();  // no thread holds the lock
}

TEST_F(WEventQueue, LetsTheLoopGoOnBehindACallThatFails)
{
    DebugLines lines;
    gCalled.clear();
    WPostProcEvent([](void*, void*, void*, void*) { throw std::bad_alloc(); }, false, 0, -1, Arg(0));
    WPostProcEvent(Record, false, 0, -1, Arg(330));
    RunIdleStep(false);
    RunIdleStep(false);
    EXPECT_EQ(gCalled, std::vector<uintptr_t>{330});
}

// Programs that stop at an error end by an event, so the queue has room for such events even when the memory reserve is used up.
TEST_F(WEventQueue, HasRoomForThoseWhoLetGo)
{
    // Being thread-local, the flag refuses memory to this thread only; other threads can go on
    // allocating.
    static thread_local bool hasMemory = true;
    gAllocRefuseProc = [](size_t) { return !hasMemory; };
    for (int32_t round = 0; round < 3; round++) {
        int32_t posted = 0;
        hasMemory = false;
        // Posts until the queue refuses, which uses up the room for ordinary events. Within
        // LettingGo the next 60 posts draw on room kept for that case, and three rounds show that
        // this room comes back.
        while (PostEvent(AppEvent(500), false, 0) == kNoErr)
            posted++;
        {
            const LettingGo scope;
            for (int32_t i = 0; i < 60; i++)
                posted += PostEvent(AppEvent(500), false, 0) == kNoErr;
        }
        hasMemory = true;
        EXPECT_GE(posted, 60);
        // Getting out exactly as many events as were accepted shows that refused posts leave
        // nothing behind.
        EXPECT_EQ(TakeAll(), std::vector<int32_t>(size_t(posted), 500));
    }
    gAllocRefuseProc = nullptr;
}

TEST_F(WEventQueue, AnswersWithoutAQueue)
{
    WDisposeEventQueue();
    WEvent event;
    EXPECT_EQ(PostEvent(AppEvent(1), false, 0), kMemErr);
    EXPECT_EQ(WGetNextEvent(&event), 0);
    EXPECT_EQ(WCountReadyEvents(), 0);
    // Makes the queue again, so that whatever runs after this test finds one.
    EXPECT_EQ(WInitEventQueue(), 0);
}

TEST_F(WEventQueue, LosesNothingThatEightThreadsPost)
{
    // Plain integers are enough, since only this thread dispatches and the posting threads don't
    // touch them.
    static int64_t sum, count;
    sum = count = 0;
    const int perThread = SoakTime() ? 125'000 : 500;
    WSetEventProc(wAPPWIND, [](WEvent* event, int32_t) {
        sum += event->data[0];
        return int32_t(count++ == 0);
    });
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; t++)
        threads.emplace_back([=] {
            // A refused post is repeated, so every thread delivers each number from 1 to perThread
            // once.
            for (int i = 1; i <= perThread; i++)
                while (PostEvent(AppEvent(400, uint32_t(i)), false, 0)) {
                }
        });
    // Dispatching has to come before the join, because posters that are refused for lack of room
    // can go on only when the queue is emptied.
    while (count < 8 * perThread)
        WDispatchQueuedEvents();
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(count, 8 * perThread);
    // Eight threads each post 1 + ... + n = n(n + 1) / 2, together 4n(n + 1); for n = 500 that is
    // 1,002,000. The sum would show a lost event made up for by a doubled one.
    EXPECT_EQ(sum, 4LL * perThread * (perThread + 1));
}
