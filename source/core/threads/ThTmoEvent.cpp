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
    SEM_ID wake;  // given when the deadline is moved to an earlier time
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

// Sets the deadline. The waiting thread is woken only for an earlier deadline; it notices a later one by itself when the old one
// has passed. Most deadlines are moved before they pass.
void ThTmoEventSetTime(ThTmoEvent event, ClockTime deadlineOrNone)
{
    if (IsTmoEvent(event) && IsEarlier(deadlineOrNone, event->deadline.exchange(deadlineOrNone)))
        semGive(event->wake);
}

// Returns 0 if the deadline has passed.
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
