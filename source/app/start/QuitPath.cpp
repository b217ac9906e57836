/*
 * Carries a quit request from its source to the end of the main loop. PostQuitMessage posts
 * QuitUserProc to the outermost loop, and that calls DoQuitExit once no nested call is active.
 * DoQuitExit then sets the installed occurrences, or else waits for a nested call to end, or else
 * asks the quit checks and ends the loop. A program's request takes a longer way: JQShutDown
 * registers a clean-up, which posts a quit event when the program is reset.
 */
#include "app/start/QuitPath.h"
#include "app/AppState.h"
#include "app/events/EventLoop.h"
#include "app/interfaces/JQMainImports.h"
#include "app/events/PostEvents.h"
#include "app/start/StartUp.h"
#include "app/events/Window.h"
#include "components/PostWork.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/signals/CountDown.h"
#include "core/signals/Occurrence.h"
#include "core/threads/Lock.h"
#include "diagnostics/DebugTools.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DSHeader.h"
#include "units/Gexon.h"
#include <algorithm>
#include <vector>

int32_t gShutDownSilently;
static constinit Lock<"gQuitNotificationLock"> gQuitNotificationLock;
static std::vector<uint32_t> gQuitNotificationList;
// Stays 0 until the first call of InstallQuitNotification.
static uint32_t gQuitAbortedOcc;
static std::vector<QuitCheck> gQuitChecks;

static void PostQuitProc(LoopKind loopKind, PostNesting nestingMode)
{
    void* const noArgs[4] = {};
    (void)PostAppEvent(PostedWork<QuitUserProc>::Call, true, loopKind, noArgs, nestingMode);
}

void PostQuitMessage()
{
    DBG_REPORT(kDPrintf, "Posted Quit Message");
    PostQuitProc(kOutermostLoop, kPostRootLevel);
}

void QuitUserProc()
{
    if (gJQInternals.callNestingLevel == 0)
        DoQuitExit();
    else
        PostQuitMessage();
}

// Asks the calling unit to reset and posts the quit again. If the call is still active when the
// posted request arrives, QuitUserProc posts it once more.
static void QuitOnceTheNestedCallHasEnded()
{
    if (!gJQMainImports.resetCallingUnit || !gJQMainImports.resetCallingUnit())
        DBG_REPORT(kDWarn, "no syncCallQE but CallInstr nested");
    PostQuitMessage();
}

// Stops at the first refusal, so checks that were registered earlier are then not asked.
static MgErr AskQuitChecks()
{
    for (auto check = gQuitChecks.rbegin(); check != gQuitChecks.rend(); ++check)
        if (MgErr err = (*check)())
            return err;
    return kNoErr;
}

// Ends a nested loop that stands in for the root loop. This has to happen before the root loop can end.
static void LeaveProxyRootLoop()
{
    WEvent leave;
    leave.what = kWEventLeaveLoop;
    leave.window = wAPPWIND;
    (void)PostEvent(leave, true, kOutermostLoop);
    // QuitNow returns without quitting while the proxy loop exists, so the request has to be
    // posted anew. The quit checks are then asked a second time and must bear that.
    PostQuitProc(kAnyLoop, kPostOwnLevel);
}

static void QuitNow()
{
    WDispatchQueuedEvents();
    MgErr refused = AskQuitChecks();
    if (gProxyRootLoop) {
        LeaveProxyRootLoop();
        return;
    }
    if (refused)
        Occur(gQuitAbortedOcc);
    else
        WQuit();
    // Reset after a refusal too, so that a silent request doesn't silence a later one. The return
    // above leaves it set for the repeated request.
    gShutDownSilently = 0;
}

// Returns a copy, so that DoQuitExit sets the occurrences without holding the lock.
static std::vector<uint32_t> QuitNotifications()
{
    const std::lock_guard lock(gQuitNotificationLock);
    return gQuitNotificationList;
}

void DoQuitExit()
{
    // The engine counts as exiting only while this request is handled. The former value is put
    // back at the end, also after a refusal.
    int32_t wasExiting = SetAppExiting(1);
    if (const std::vector<uint32_t> notified = QuitNotifications(); !notified.empty())
        std::ranges::for_each(notified, Occur);
    else if (gJQInternals.callNestingLevel > 0)
        QuitOnceTheNestedCallHasEnded();
    else
        QuitNow();
    SetAppExiting(wasExiting);
}

// Outside code calls this on any thread.
MgErr InstallQuitNotification(uint32_t occurrence, bool install, OrNull<uint32_t*> aborted)
{
    const std::lock_guard lock(gQuitNotificationLock);
    // Allocated under the lock, so that two threads that call at once share one occurrence.
    if (!gQuitAbortedOcc)
        gQuitAbortedOcc = AllocOccur();
    if (aborted)
        *aborted = gQuitAbortedOcc;
    if (!install)
        return std::erase(gQuitNotificationList, occurrence) ? kNoErr : kFailureErr;
    // Installing twice keeps one entry, so a single removal is enough.
    if (std::ranges::find(gQuitNotificationList, occurrence) != gQuitNotificationList.end())
        return kNoErr;
    // Growing the list may throw for lack of memory. CodeOf turns that into an error code, since
    // no exception may reach outside callers.
    return CodeOf([=] { gQuitNotificationList.push_back(occurrence); });
}

void RegisterQuitCheck(QuitCheck check) { gQuitChecks.push_back(check); }
void UnregisterQuitCheck(QuitCheck check) { std::erase(gQuitChecks, check); }

static void ShutDownAfterReset(void* dataSpace) { JQShutDownProc(static_cast<DSHeader*>(dataSpace)); }

// The quit is tied to the reset of the program, so the engine doesn't begin to quit while the
// program still runs.
void JQShutDown(DSHeader* dataSpace)
{
    const JQContext* const context = DSGetKQContext(dataSpace);
    if (context && context->Flags() & kRemoteDebugContext)
        return;
    (void)CodeOf([=] { TellUser(dataSpace->unit->FileName() + " ends the engine", kDPrintf); });
    (void)RTSetCleanupProc(ShutDownAfterReset, dataSpace, kCleanupOnReset);
    CDMgrSetRegister(0);  // makes the running clump yield now
}

void JQShutDownProc(DSHeader*)
{
    gShutDownSilently = 1;
    (void)WPostQuitEvent();  // if there is no memory for the event, the next request quits
}
