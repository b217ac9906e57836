#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"

static constinit ThMsgPumpHook gMsgPumpHook = nullptr;

void SetThMsgPumpHook(ThMsgPumpHook hook) { gMsgPumpHook = hook; }

void ThMsgPump(int32_t arg)
{
    if (gMsgPumpHook && ThIsStartUpThread())
        gMsgPumpHook(arg);
}

MgErr ThMsgEventWaitAndPump(ThEvent event, int32_t arg)
{
    return ThIsStartUpThread() ? ThEventWaitAndPump(event, ThMsgPump, 30, arg) : ThEventWait(event);
}
