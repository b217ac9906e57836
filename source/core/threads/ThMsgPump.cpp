#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include <atomic>

static constinit ThMsgPumpHook gMsgPumpHook = nullptr;
static constinit std::atomic<ThWaitHook> gWaitHook = nullptr;

void SetThWaitHook(OrNull<ThWaitHook> hook) { gWaitHook = hook; }

void CallThWaitHook()
{
    if (ThWaitHook hook = gWaitHook.load(std::memory_order_relaxed))
        hook();
}

void SetThMsgPumpHook(OrNull<ThMsgPumpHook> hook) { gMsgPumpHook = hook; }

void ThMsgPump(Bool32 handleOS)
{
    if (gMsgPumpHook && ThIsStartUpThread())
        gMsgPumpHook(handleOS);
}

MgErr ThMsgEventWaitAndPump(ThEvent event, Bool32 handleOS)
{
    return ThIsStartUpThread() ? ThEventWaitAndPump(event, ThMsgPump, 30, handleOS) : ThEventWait(event);
}
