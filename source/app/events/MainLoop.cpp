#include "app/events/MainLoop.h"
#include "app/events/BGAppTask.h"
#include "app/events/EventLoop.h"
#include "app/events/WEventQueue.h"
#include "app/events/Window.h"
#include "config/ConfigManager.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "core/signals/Occurrence.h"
#include "platform/Tasks.h"

MainLoop_Default* MainLoop_Default::Inst()
{
    static MainLoop_Default instance;
    return &instance;
}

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
    m_running = false;  // it stays stopped: what is still queued must not run while the services go down
    return m_exitCode;
}

void MainLoop_Default::Stop(int32_t exitCode)
{
    m_exitCode = exitCode;
    m_stopping = true;
}

static bool MustComeBack(int32_t group)
{
    return WCountReadyEvents() > 0 || OccurrencesPending(group) || gMGApp->BackgroundExecImportant() == kWakeAtOnce ||
           gMGApp->AppHasPendingWork();
}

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
    Attempt([] { WDispatchQueuedEvents(); });
    Attempt([=] { ProcessOccurrences(group); });
    Attempt([] { gMGApp->DoAppsPendingWork(); });
    if (background)
        Attempt([] { gMGApp->DoBackgroundExec(WBackgroundFlag()); });
    GetBGAppTask()->ClearHasPendingTasks();
    if (MustComeBack(group))
        GetBGAppTask()->Trigger();
}

OSEventProcessor::OSEventProcessor() : BasicService("OSEventProcessor", {})
{
    (void)CfgGetDefault(kCfgBool, "accurateTimer", &m_accurateTimer);  // without the setting it stays 0
}

MgErr OSEventProcessor::HandleEvent(bool wait, int32_t* result)
{
    if (result)
        *result = 0;
    if (!wait)
        return kNoErr;
    int32_t mode = gMGApp->BackgroundExecImportant();
    if (mode == kWakeLazily)
        taskDelay(100);
    else if (mode == kWakeSoon && !m_accurateTimer)
        taskDelay(5);
    return kNoErr;
}

OSEventProcessor* GetOSEventProcessor()
{
    static OSEventProcessor instance;
    return &instance;
}

IServiceObject* AppMessageManagerService()
{
    static BasicService service("AppMessageManager", {});
    return &service;
}
