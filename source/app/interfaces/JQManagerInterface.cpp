#include "app/interfaces/JQManagerInterface.h"
#include "app/events/BGAppTask.h"
#include "app/events/MainLoop.h"
#include "app/events/WEventQueue.h"
#include "core/JQExcept.h"
#include "core/threads/ThThread.h"
#include "linker/graph/LinkObj.h"
#include "linker/graph/LinkerInterface.h"
#include "net/MessageConnection.h"
#include "server/refs/OnMainThread.h"
#include "units/testset/TestSetCleanup.h"
#include <memory>

void JQManagerInterface::TriggerBGAppTasks() { GetBGAppTask()->Trigger(); }

static int32_t gUnitWaits = 0;  // how many waits for units the main thread is in

// Units can end without an event. So while the main thread waits for one, this reports an event, and the wait
// checks again even if the main thread has clumps of its own to run.
int32_t JQManagerInterface::WEventAvail() { return gUnitWaits || WCountReadyEvents(); }

int32_t JQManagerInterface::WPurgeEvents(int32_t (*filter)(const int32_t* event, void* argument), OrNull<void*> argument)
{
    struct Filter {
        int32_t (*proc)(const int32_t*, void*);
        void* argument;
    } wanted = {filter, argument};
    return WPurgeCodeEvents(
        [](const WEvent* event, void* wanted) {
            const auto& filter = *static_cast<const Filter*>(wanted);
            return filter.proc(reinterpret_cast<const int32_t*>(event), filter.argument);
        },
        &wanted);
}

void JQManagerInterface::PostCloseOrPurge(OrNull<LinkObjWatcher*> watcherGivenAway)
{
    const std::unique_ptr<LinkObjWatcher> object(watcherGivenAway);
    if (!object)
        return PostPurgeTSEvt();
    (void)CodeOf([&] {  // without memory the unit stays loaded until the next purge
        return PostCloseOrPurgeLinkObjWatcherList({*object}, true);
    });
}

void JQManagerInterface::BeginUnitWait()
{
    gUnitWaits++;
    MainLoop_Default::Inst()->BeginUnitWait();
}
void JQManagerInterface::EndUnitWait()
{
    gUnitWaits--;
    if (MainLoop_Default::Inst()->EndUnitWait())
        EndRootLoopWork();
}
bool JQManagerInterface::MustWaitForRootLoop() { return ::MustWaitForRootLoop(); }
void JQManagerInterface::DoRootLoopWork()
{
    if (!ThIsStartUpThread())  // others wait for units, too
        return;
    ::DoRootLoopWork();
    MessageConnection::ListenDuringWait();
}

JQManagerInterface* GetJQManagerInterface()
{
    static constinit JQManagerInterface manager;
    return &manager;
}
