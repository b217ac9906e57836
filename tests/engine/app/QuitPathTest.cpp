/*
 * Checks when a request to quit really stops the main loop. A request can come as a posted event,
 * by DoQuitExit or by WQuit, and a quit check, a nested call or an installed notification can hold
 * it back. Whether the loop is stopping, the nesting level and the reset function are global, so
 * TearDown puts them back for the next test.
 */
#include "app/start/QuitPath.h"
#include "engine/support/StartedEngine.h"
#include "app/AppState.h"
#include "app/interfaces/JQMainImports.h"
#include "app/events/MainEvents.h"
#include "app/events/MainLoop.h"
#include "core/signals/Occurrence.h"

namespace {

struct QuitPath : StartedEngine {
    void SetUp() override
    {
        StartedEngine::SetUp();
        WSetEventProc(wAPPWIND, JQMainEventProc);
    }
    void TearDown() override
    {
        MainLoop_Default::Inst()->CancelStop();
        gJQInternals.callNestingLevel = 0;
        gJQMainImports.resetCallingUnit = nullptr;
        StartedEngine::TearDown();
    }
    static bool Quits() { return MainLoop_Default::Inst()->IsStopping(); }
};

MgErr gAnswer;
int32_t gAsked, gResets;
// Counts the question, then gives the answer that the test has chosen.
MgErr Check() { return gAsked++, gAnswer; }

}  // namespace

TEST_F(QuitPath, ARefusalKeepsTheEngineRunning)
{
    RegisterQuitCheck(Check);
    // An error from a check refuses the request; with kNoErr the same check lets it pass below.
    gAnswer = kCancelledErr;
    WPostQuitEvent();
    WDispatchQueuedEvents();
    EXPECT_FALSE(Quits());
    EXPECT_EQ(gAsked, 1);
    EXPECT_FALSE(IsAppExiting());

    gAnswer = kNoErr;
    WPostQuitEvent();
    WDispatchQueuedEvents();
    EXPECT_TRUE(Quits());
    UnregisterQuitCheck(Check);
}

// The queue may hold the end of a run, and the thread that closes the unit waits for that.
TEST_F(QuitPath, WhatComesBehindAStopStaysQueued)
{
    static int32_t calls;
    calls = 0;
    const auto stop = [](void*, void*, void*, void*) { WQuit(); };  // as an interrupt does, at any moment
    const auto count = [](void*, void*, void*, void*) { calls++; };
    // The or of both results is kNoErr only if both calls were queued.
    EXPECT_EQ(WPostProcEvent(stop, false, 0, 0) | WPostProcEvent(count, false, 0, 0), kNoErr);
    WDispatchQueuedEvents();
    ASSERT_TRUE(Quits());
    EXPECT_EQ(calls, 0);
    // While a unit is waited for, the queue is handled in spite of the stop, so the call left over
    // is made now and the count goes from 0 to 1.
    MainLoop_Default::Inst()->BeginUnitWait();
    WDispatchQueuedEvents();
    MainLoop_Default::Inst()->EndUnitWait();
    EXPECT_EQ(calls, 1);
}

TEST_F(QuitPath, ANestedCallEndsFirst)
{
    // Takes the place of the real reset and ends the nested call by setting the level to 0.
    gJQMainImports.resetCallingUnit = [] { return gResets++, gJQInternals.callNestingLevel = 0, true; };
    gJQInternals.callNestingLevel = 1;
    // At nesting level 1 this resets the calling unit instead of stopping. The stop follows when
    // the queue is handled.
    DoQuitExit();
    EXPECT_EQ(gResets, 1);
    EXPECT_FALSE(Quits());
    WDispatchQueuedEvents();
    EXPECT_TRUE(Quits());
}

TEST_F(QuitPath, WhoAskedToBeToldDecides)
{
    const uint32_t told = AllocOccur();
    uint32_t aborted = 0;
    // Nothing is installed yet, so there is nothing to remove.
    EXPECT_EQ(InstallQuitNotification(told, false, nullptr), kFailureErr);
    EXPECT_EQ(InstallQuitNotification(told, true, &aborted), kNoErr);
    EXPECT_NE(aborted, 0u);
    // As long as the notification is installed, the request doesn't stop the loop. After its
    // removal the same call does.
    DoQuitExit();
    EXPECT_FALSE(Quits());
    EXPECT_EQ(InstallQuitNotification(told, false, nullptr), kNoErr);
    DoQuitExit();
    EXPECT_TRUE(Quits());
    DeallocOccur(told);
}
