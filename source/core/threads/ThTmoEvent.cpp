#include "core/DebugStream.h"
#include "core/threads/ThEvent.h"
#include "platform/Semaphores.h"
#include "platform/Tasks.h"
#include "core/times/Clock.h"
#include <algorithm>
#include <atomic>

struct ThTmoEventRec {
    QuadChar verifier;
    std::atomic<uint32_t> deadline;
    SEM_ID wake;  // given when the deadline comes earlier
};
constexpr QuadChar kTmoEventVerifier = MakeQuadChar("TmEv");

static bool IsTmoEvent(OrNull<ThTmoEvent> event)
{
    if (event && event->verifier != kTmoEventVerifier)
        DBG_REPORT(kDAbort, "");
    return event && event->verifier == kTmoEventVerifier;
}

MgErr ThTmoEventCreate(ThTmoEvent* event)
{
    SEM_ID wake = semBCreate(kSemQueueFifo, kSemEmpty);
    *event = wake ? new (std::nothrow) ThTmoEventRec{kTmoEventVerifier, 0, wake} : nullptr;
    if (*event)
        return kNoErr;
    if (wake)
        semDelete(wake);
    return kMemErr;
}

void ThTmoEventDestroy(OrNull<ThTmoEvent> event)
{
    if (!event)
        return;
    if (event->verifier != kTmoEventVerifier) {
        DBG_REPORT(kDWarn, "Bad ThTmoEvent in ThTmoEventDestroy()");
        return;
    }
    semDelete(event->wake);
    event->verifier = 0;
    delete event;
}

static bool IsEarlier(uint32_t deadline, uint32_t than) { return deadline && (!than || MillisecCmp(deadline, than) < 0); }

// Who waits for an earlier time finds the later one by itself: most time-outs are moved before they come.
void ThTmoEventSetTime(ThTmoEvent event, ClockTime deadlineOrNone)
{
    if (IsTmoEvent(event) && IsEarlier(deadlineOrNone, event->deadline.exchange(deadlineOrNone)))
        semGive(event->wake);
}

// 0 when the deadline has passed.
static int32_t TicksUntil(uint32_t deadline)
{
    return deadline ? TicksForMillisecs(std::max(MillisecCmp(deadline, MilliSecs()), 0)) : kWaitForever;
}

void ThTmoEventWait(ThTmoEvent event)
{
    if (!IsTmoEvent(event))
        return;
    while (int32_t ticks = TicksUntil(event->deadline)) {
        if (semTake(event->wake, ticks) && errnoGet() != kObjTimeout)
            DBG_REPORT(kDAbort, "");
    }
}
