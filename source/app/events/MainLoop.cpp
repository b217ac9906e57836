#include "app/events/MainLoop.h"
#include "app/events/BGAppTask.h"
#include "app/events/EventLoop.h"
#include "app/events/WEventQueue.h"
#include "app/events/Window.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "core/signals/Occurrence.h"
#include "net/MainWait.h"

int32_t MainLoop_Default::Run()
{
    if (m_running && !m_stopping) {
        DBG_REPORT(kDWarnInternal, "Already running!");
        return m_exitCode;
    }
    m_running = true;
    MgErr err = kNoErr;
    while (!m_stopping) {  // a stop that came during the start counts, too
        RunIdleStep(err == kNoErr);
        if (!m_stopping)
            err = GetOSEventProcessor()->HandleEvent(true, nullptr);
    }
    NCLeaveToMonitor();
    m_running = false;  // it stays stopped: what is still queued must not run while the services go down
    return m_exitCode;
}

void MainLoop_Default::Stop(int32_t exitCode)
{
    m_exitCode = exitCode;
    m_stopping = true;
    GetBGAppTask()->Trigger();
}

// What a nested loop had to leave. What is held back still, or waits for a socket, doesn't keep the loop awake.
static bool MustComeBack(int32_t group) { return WIsEventReady() || OccurrencesPending(group); }

// Whatever fails for want of memory fails by itself: the engine and the rest of the work go on.
template <class Work> static void Attempt(Work work)
{
    if (const MgErr err = CodeOf(work))
        DBG_REPORT(kDWarn, "The main loop goes on after error " << err);
}

void RunIdleStep(bool background)
{
    NestingLevel deeper;
    int32_t group = GetOccurrenceManagerMainThreadGroupIndex();
    GetBGAppTask()->ClearHasPendingTasks();  // whoever comes from now on may be late for this pass
    Attempt([] { WDispatchQueuedEvents(); });
    Attempt([=] { ProcessOccurrences(group); });
    Attempt([] { gMGApp->DoAppsPendingWork(); });
    if (background) {
        Attempt([] { gMGApp->DoBackgroundExec(WBackgroundFlag()); });
        Attempt([] { gMGApp->DoAppsPendingWork(); });  // what units have to say goes out at once
    }
    if (MustComeBack(group))
        GetBGAppTask()->Trigger();
}

OSEventProcessor::OSEventProcessor() : BasicService("OSEventProcessor", {})
{
    m_accurateTimer = ReadSetting("accurateTimer");
}

MgErr OSEventProcessor::HandleEvent(bool wait, OrNull<int32_t*> result)
{
    if (result)
        *result = 0;
    if (wait)
        NCWaitForMain(MsToWait(), [] { return GetBGAppTask()->HasPendingTasks(); });
    else
        NCLeaveToMonitor();
    return kNoErr;
}

int32_t OSEventProcessor::MsToWait() const
{
    switch (gMGApp->BackgroundExecImportant()) {
    case kWakeLazily: return 100;
    case kWakeSoon: return m_accurateTimer ? 0 : 5;
    default: return 0;
    }
}

IServiceObject* AppMessageManagerService()
{
    static BasicService service("AppMessageManager", {});
    return &service;
}
