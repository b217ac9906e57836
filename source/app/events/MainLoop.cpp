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
    while (!m_stopping) {  // a stop that was requested during the start counts too
        RunIdleStep(err == kNoErr);
        if (!m_stopping)
            err = GetOSEventProcessor()->HandleEvent(true, nullptr);
    }
    NCLeaveToMonitor();
    m_running = false;  // m_stopping stays set: queued events must not run while the services shut down
    return m_exitCode;
}

void MainLoop_Default::Stop(int32_t exitCode)
{
    m_exitCode = exitCode;
    m_stopping = true;
    GetBGAppTask()->Trigger();
}

// Returns true if a nested loop has left events or occurrences to handle. Events that are still held back, or
// that wait for a socket, don't keep the loop awake.
static bool MustComeBack(int32_t group) { return WIsEventReady() || OccurrencesPending(group); }

// Runs one piece of work. If it runs out of memory, only that piece fails; the engine and the other work
// continue.
template <class Work> static void Attempt(Work work)
{
    if (const MgErr err = CodeOf(work))
        DBG_REPORT(kDWarn, "The main loop goes on after error " << err);
}

void RunIdleStep(bool background)
{
    gLoopPasses.store(gLoopPasses.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    NestingLevel deeper;
    int32_t group = GetOccurrenceManagerMainThreadGroupIndex();
    GetBGAppTask()->ClearHasPendingTasks();  // cleared first: tasks added from now on may miss this pass
    Attempt([] { WDispatchQueuedEvents(); });
    Attempt([=] { ProcessOccurrences(group); });
    Attempt([] { gMGApp->DoAppsPendingWork(); });
    if (background) {
        Attempt([] { gMGApp->DoBackgroundExec(WBackgroundFlag()); });
        Attempt([] { gMGApp->DoAppsPendingWork(); });  // sends the output of units at once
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
