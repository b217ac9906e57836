/*
 * Checks how windows get events, how they end, and how their timers fire. See notes each event
 * code in gSeen and returns the window's refcon, so a sender can tell whether the procedure was
 * reached. Timers run on a HeldClock that moves only by AdvanceClock; WCheckTimers then posts
 * events for the timers that are due, and WDispatchQueuedEvents delivers them, so the timer tests
 * take these steps in that order.
 */
#include "engine/support/StartedEngine.h"
#include "support/FailingMemory.h"
#include "support/HeldClock.h"
#include "app/events/EventLoop.h"
#include "app/events/WTimers.h"
#include "platform/Clock.h"
#include "support/DebugLines.h"

namespace {

using Window = StartedEngine;

std::vector<int32_t> gSeen;
int32_t See(WEvent* event, int32_t refcon)
{
    gSeen.push_back(event->what);
    return refcon;
}

// Clears gSeen as well, so a test must create its windows before it does anything it wants
// recorded. The refcon 7 is what Send returns while the window lives; 0 means that no procedure
// ran.
Wind NewWindow(WindowKind kind = kUserWindow)
{
    gSeen.clear();
    return WCreate(kind, nullptr, See, nullptr, 0, 0, 7);
}

int32_t Send(Wind window, int32_t what)
{
    WEvent event;
    event.what = what;
    event.window = window;
    return WSendEvent(event);
}

}  // namespace

TEST_F(Window, GetsEventsUntilItIsDestroyed)
{
    for (const WindowKind kind : {kUserWindow, kWindowUnlisted}) {
        Wind window = NewWindow(kind);
        // An unlisted window isn't valid for the window manager, yet it gets events and closes
        // like a listed one.
        EXPECT_EQ(GWMgrCore()->IsValidWindow(window), kind == kUserWindow);
        EXPECT_EQ(Send(window, 500), 7);

        WDestroy(window);
        DebugLines lines;
        EXPECT_EQ(Send(window, 501), 0);
        WDestroy(window);  // a second time changes nothing
        WDispatchQueuedEvents();
        EXPECT_EQ(Send(window, 502), 0);
        WDestroy(window);
        EXPECT_EQ(gSeen, (std::vector<int32_t>{500, kWEventClose}));
        // Two sends and two further destroys come after the first destroy; together they may write
        // only two debug lines.
        EXPECT_EQ(lines.Take().size(), 2u);
    }
}

TEST_F(Window, MayDestroyItselfWhenItCloses)
{
    gSeen.clear();
    // The procedure destroys its window from within the close event. That mustn't lead to a second
    // close event.
    Wind window = WCreate(kUserWindow, nullptr, [](WEvent* event, int32_t) { return See(event, 0), WDestroy(event->window), 0; },
                          nullptr, 0, 0, 0);
    WDestroy(window);
    WDispatchQueuedEvents();
    EXPECT_EQ(gSeen, std::vector<int32_t>{kWEventClose});
    EXPECT_FALSE(GWMgrCore()->IsValidWindow(window));
}

TEST_F(Window, TakesItsEventsAndTimersWithIt)
{
    Wind window = NewWindow(), other = NewWindow();
    HeldClock clock;
    WStartTimer(window, 10, 1);
    WStartTimer(other, 10, 1);
    WEvent event;
    event.what = 510;
    event.window = window;
    PostEvent(event, false, 0);
    WDestroy(window);
    WDispatchQueuedEvents();
    AdvanceClock(20);
    WCheckTimers();
    WDispatchQueuedEvents();
    // Event 510 and one of the two timers belonged to the destroyed window and are gone with it.
    // The single timer event is that of the other window; a second one would be a timer that
    // outlived its window.
    EXPECT_EQ(gSeen, (std::vector<int32_t>{kWEventClose, kWEventTimer}));
}

TEST_F(Window, TimersFireOnceInTheirOrder)
{
    static std::vector<int32_t> fired;
    fired.clear();
    WSetEventProc(wAPPWIND, [](WEvent* event, int32_t) { return fired.push_back(event->timerId), 0; });
    HeldClock clock;
    EXPECT_EQ(WStartTimer(wAPPWIND, 30, 3), 1);
    EXPECT_EQ(WStartTimer(wAPPWIND, 10, 1), 1);
    EXPECT_EQ(WStartTimer(wAPPWIND, 10, 2), 1);
    // Timer 2 is already running, so this start returns 0 and changes nothing: it still fires at
    // 10, not at 99.
    EXPECT_EQ(WStartTimer(wAPPWIND, 99, 2), 0);
    EXPECT_EQ(WStartTimer(wAPPWIND, 20, 4), 1);
    EXPECT_EQ(WKillTimer(wAPPWIND, 4), 1);
    EXPECT_EQ(WKillTimer(wAPPWIND, 4), 0);

    AdvanceClock(10);
    WCheckTimers();
    WDispatchQueuedEvents();
    EXPECT_EQ(fired, (std::vector<int32_t>{1, 2}));
    AdvanceClock(30);
    WCheckTimers();
    WDispatchQueuedEvents();
    // The clock stands at 40. Timer 3 was due at 30, timer 4 was stopped, and 1 and 2 don't fire
    // again.
    EXPECT_EQ(fired, (std::vector<int32_t>{1, 2, 3}));
    EXPECT_EQ(WKillTimer(wAPPWIND, -1), 0);
}

TEST_F(Window, ATimerWithoutMemoryForItsEventFiresLater)
{
    static std::vector<int32_t> fired;
    fired.clear();
    // Events without a timer id are left out, since those that fill the queue below may arrive
    // here too.
    WSetEventProc(wAPPWIND, [](WEvent* event, int32_t) { return event->timerId ? fired.push_back(event->timerId) : void(), 0; });
    HeldClock clock;
    EXPECT_EQ(WStartTimer(wAPPWIND, 10, 1), 1);
    AdvanceClock(10);
    WEvent other;
    other.what = 510;
    {
        const FailingAllocation failing(0);
        while (PostEvent(other, false, 0) == kNoErr) {}  // the queue keeps room for some events
    }
    {
        // The queue's spare room is used up by now, so posting the timer's event needs memory and
        // fails. The timer must stay and fire at a later check.
        const FailingAllocation failing(0);
        WCheckTimers();
        EXPECT_TRUE(FailingAllocation::HasFailed());
    }
    WDispatchQueuedEvents();
    EXPECT_TRUE(fired.empty());
    AdvanceClock(1000);
    WCheckTimers();
    WDispatchQueuedEvents();
    EXPECT_EQ(fired, std::vector<int32_t>{1});
}

TEST_F(Window, AVeryLongTimerHoldsUpNoOther)
{
    static std::vector<int32_t> fired;
    fired.clear();
    WSetEventProc(wAPPWIND, [](WEvent* event, int32_t) { return fired.push_back(event->timerId), 0; });
    HeldClock clock;
    // As signed 32-bit numbers such times turn negative or overflow when the clock is added, and
    // the timers would seem due at once or would sort before the short one.
    EXPECT_EQ(WStartTimer(wAPPWIND, UINT32_MAX, 1), 1);
    EXPECT_EQ(WStartTimer(wAPPWIND, INT32_MAX, 2), 1);
    EXPECT_EQ(WStartTimer(wAPPWIND, 10, 3), 1);
    AdvanceClock(10);
    WCheckTimers();
    WDispatchQueuedEvents();
    EXPECT_EQ(fired, std::vector<int32_t>{3});
    // Both long timers are still running, so each stop returns 1.
    EXPECT_EQ(WKillTimer(wAPPWIND, 1) + WKillTimer(wAPPWIND, 2), 2);
}

TEST_F(Window, NestedLoopMakesOnePassWithoutWaiting)
{
    static int32_t level;
    WSetEventProc(wAPPWIND, [](WEvent*, int32_t) { return level = WGetNestingLevel(); });
    WEvent event;
    event.what = 520;
    event.window = wAPPWIND;
    PostEvent(event, false, 0);
    EXPECT_TRUE(WIsAtRootLevel());
    EXPECT_EQ(WMainLoop(0, 0), 0);
    EXPECT_EQ(level, 1);
    EXPECT_EQ(WGetNestingLevel(), 0);
}
