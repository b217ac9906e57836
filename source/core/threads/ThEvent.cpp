#include "core/threads/ThEvent.h"
#include "core/threads/Atomic.h"
#include "core/DebugStream.h"
#include "core/ServiceRegistry.h"
#include "core/Types.h"
#include "platform/Semaphores.h"
#include "platform/Tasks.h"

// An event. Signalling it while no thread waits, and taking a signal that is set, cost one atomic exchange each. The semaphore is
// only used to wake waiting threads. If another thread takes the signal first, a woken thread continues to wait.
struct ThEventRec {
    QuadChar verifier;
    int32_t waiters;
    int32_t state;  // 0 if signalled, otherwise 1
    SEM_ID semaphore;

    bool TakeSignal() { return AtomicExchangeSet(&state) == 0; }
};
constexpr QuadChar kEventVerifier = MakeQuadChar("Evnt");

static bool IsEvent(OrNull<ThEvent> event, const char* report = "")
{
    if (event && event->verifier != kEventVerifier)
        DBG_REPORT(kDAbort, report);
    return event && event->verifier == kEventVerifier;
}

MgErr ThEventCreate(ThEvent* event, int32_t, bool initiallySignalled)
{
    SEM_ID semaphore = semBCreate(kSemQueueFifo, initiallySignalled ? kSemFull : kSemEmpty);
    *event = semaphore ? new (std::nothrow) ThEventRec{kEventVerifier, 0, !initiallySignalled, semaphore} : nullptr;
    if (*event)
        return kNoErr;
    if (semaphore)
        semDelete(semaphore);
    return kMemErr;
}

void ThEventDestroy(ThEvent event)
{
    if (!event)
        DBG_REPORT(kDWarn, "Bad ThEvent in ThEventDestroy()");
    if (!event || event->verifier != kEventVerifier)
        return;
    if (semDelete(event->semaphore))
        DBG_REPORT(kDWarn, "DestroyPlatformEvent failed with MgErr " << kFailureErr << ".");
    event->verifier = 0;
    delete event;
}

int32_t ThEventSignal(ThEvent event)
{
    if (!IsEvent(event, "Bad verifier in event."))
        return 0;
    AtomicExchangeClear(&event->state);
    if (!AtomicIsNonZero(&event->waiters))
        return 0;
    semGive(event->semaphore);
    return 1;
}

int32_t ThEventReset(ThEvent event) { return IsEvent(event) && event->TakeSignal(); }

// Waits for the signal and takes it. After each time-out it calls `pump`; without a pump it returns kTimeoutErr.
static MgErr Wait(ThEvent event, int32_t ms, OrNull<ThPumpProc> pump, int32_t arg)
{
    if (event->TakeSignal())
        return kNoErr;
    if (ms != 0)
        CallThWaitHook();
    int32_t ticks = ms < 0 ? kWaitForever : TicksForMillisecs(ms);
    MgErr err = kNoErr;
    bool late = false;
    AtomicIncrement(&event->waiters);
    while (!event->TakeSignal()) {
        if (late && !pump) {
            err = kTimeoutErr;
            break;
        }
        if (late)
            pump(arg);
        late = semTake(event->semaphore, ticks);
        if (late && errnoGet() != kObjTimeout && errnoGet() != kObjUnavailable) {
            err = kArgErr;
            break;
        }
    }
    AtomicDecrement(&event->waiters);
    if (err == kArgErr)
        DBG_REPORT(kDAbort, "Wait on event failed");
    return err;
}

MgErr ThEventWaitWithTimeout(ThEvent event, int32_t timeoutMs) { return IsEvent(event) ? Wait(event, timeoutMs, nullptr, 0) : kArgErr; }
MgErr ThEventWait(ThEvent event) { return ThEventWaitWithTimeout(event, -1); }

MgErr ThEventWaitAndPump(ThEvent event, OrNull<ThPumpProc> pump, int32_t periodMs, int32_t argument)
{
    if (pump)
        pump(argument);
    return IsEvent(event) ? Wait(event, pump ? periodMs : -1, pump, argument) : kArgErr;
}

IServiceObject* ThEventService()
{
    static BasicService service("ThEvent", {});
    return &service;
}
