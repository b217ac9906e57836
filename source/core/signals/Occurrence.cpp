/*
 * Manages the records behind occurrence and handler cookies. An occurrence counts its settings,
 * and a handler remembers the count that it has answered; arming compares the two and either calls
 * back at once or leaves the handler armed. Setting or deleting an occurrence then moves its armed
 * handlers to the fired lists of their groups. These steps run inside Firing, so the links change
 * under gOccMutex and signal procedures start only after it is released.
 */
#include "core/signals/OccurrenceState.h"
#include "core/DebugStream.h"
#include "core/signals/StoppableWait.h"
#include <algorithm>
#include <new>

// Occurrences.

uint32_t AllocOccur()
{
    Occ* occurrence = new (std::nothrow) Occ;
    uint32_t cookie = occurrence ? gOccurJar.NewCookie(occurrence) : 0;
    if (!cookie)
        delete occurrence;
    return cookie;
}

MgErr DeallocOccur(uint32_t cookie)
{
    return Firing([=]() -> MgErr {
        Occ* occurrence;
        if (MgErr err = gOccurJar.DisposeCookie(cookie, &occurrence))
            return err;
        TakeOff(gOccState.timedOccurrences, occurrence);
        while (!occurrence->handlers.empty()) {
            occh* handler = &occurrence->handlers.front();
            // Fire before unbinding, because FireHandler ignores a handler without an occurrence.
            // The callback later finds the handler marked as timed out.
            FireHandler(handler, true);
            occurrence->handlers.pop_front();
            handler->occurrence = nullptr;
        }
        delete occurrence;
        return kNoErr;
    });
}

MgErr Occur(uint32_t cookie)
{
    return Firing([=] {
        Occ* occurrence = FindOccurrence(cookie);
        if (!occurrence)
            return kArgErr;
        SetOccurrence(occurrence);
        return kNoErr;
    });
}

uint32_t OccurIfValid(uint32_t cookie) { return IsOccurrence(cookie) ? Occur(cookie) : cookie; }
int32_t IsOccurrence(uint32_t cookie) { return gOccurJar.IsACookie(cookie); }

MgErr OccurAtTime(uint32_t cookie, ClockTime time)
{
    bool first;
    {
        ThMutexHolder lock(gOccMutex);
        Occ* occurrence = FindOccurrence(cookie);
        if (!occurrence)
            return kArgErr;
        // The queue is sorted by time, so the record must leave it before its time changes.
        TakeOff(gOccState.timedOccurrences, occurrence);
        occurrence->time = MomentOf(time);
        // The timer must hear of the new time only if it comes first. With 100 and 200 queued, 150
        // goes between them and the timer's plan stands; 100 or less goes to the front.
        auto place = gOccState.timedOccurrences.lower_bound(*occurrence);
        first = place == gOccState.timedOccurrences.begin();
        gOccState.timedOccurrences.insert_before(place, *occurrence);
    }
    if (first)
        OccurrenceTimerPass();
    return kNoErr;
}

MgErr CancelOccurAtTime(uint32_t cookie)
{
    ThMutexHolder lock(gOccMutex);
    Occ* occurrence = FindOccurrence(cookie);
    if (!occurrence)
        return kArgErr;
    TakeOff(gOccState.timedOccurrences, occurrence);
    return kNoErr;
}

// Handlers.

static void Unbind(occh* handler)
{
    if (!handler->occurrence)
        return;
    HandlerList& handlers = handler->occurrence->handlers;
    handlers.erase(handlers.iterator_to(*handler));
    handler->occurrence = nullptr;
}

// Call without the lock: writing a report may use occurrences.
static void ReportIf(OrNull<const char*> problem)
{
    if (problem)
        DBG_REPORT(kDWarn, problem);
}

static constexpr char kNoCallback[] = "Setting NULL callback proc";

static void Bind(occh* handler, Occ* occurrence)
{
    handler->occurrence = occurrence;
    handler->seen = kNeverSet;
    // The fired list also takes new entries at its front, which restores the order. If A is bound
    // before B, this list is B, A; one setting that fires both for one group makes the fired list
    // A, B.
    occurrence->handlers.push_front(*handler);
}

static uint32_t NewHandler(uint32_t occurrence, OccurProc proc, OrNull<void*> arg, bool strict)
{
    occh* handler = new (std::nothrow) occh;
    if (!handler)
        return 0;
    ReportIf(proc ? nullptr : kNoCallback);
    handler->proc = proc;
    handler->arg = arg;
    handler->strict = strict;
    ThMutexHolder lock(gOccMutex);
    handler->cookie = gOccHandlerJar.NewCookie(handler);
    if (!handler->cookie) {
        delete handler;
        return 0;
    }
    if (Occ* bound = FindOccurrence(occurrence))
        Bind(handler, bound);
    return handler->cookie;
}

uint32_t AllocOccurHdlr(uint32_t occurrenceOrNone, OccurProc proc, OrNull<void*> argument)
{
    return NewHandler(occurrenceOrNone, proc, argument, false);
}

uint32_t AllocOccurHdlrStrict(uint32_t occurrenceOrNone, OccurProc proc, OrNull<void*> argument)
{
    return NewHandler(occurrenceOrNone, proc, argument, true);
}

MgErr BindOccurHdlr(uint32_t cookie, uint32_t occurrenceCookie, OccurProc proc, OrNull<void*> argument)
{
    const char* problem = nullptr;
    {
        ThMutexHolder lock(gOccMutex);
        occh* handler = FindHandler(cookie);
        if (!handler)
            return kArgErr;
        TakeOff(gOccState.handlerTimeouts, handler);
        Occ* occurrence = FindOccurrence(occurrenceCookie);
        // Rebinding to the same occurrence keeps the count in seen, so settings already answered
        // don't fire again. Bind would reset it.
        bool stays = occurrence && handler->occurrence == occurrence;
        if (!proc && !stays)
            problem = kNoCallback;
        else if (!proc && handler->proc && (handler->armed || handler->firedLink.is_linked()))
            problem = "ARMED AND DANGEROUS! This occurrence is about to fire with a NULL callback proc!";
        handler->proc = proc;
        handler->arg = argument;
        if (!stays)
            Unbind(handler);
        if (!stays && occurrence)
            Bind(handler, occurrence);
    }
    ReportIf(problem);
    return kNoErr;
}

MgErr DeallocOccurHdlr(uint32_t cookie)
{
    ThMutexHolder lock(gOccMutex);
    occh* handler;
    if (MgErr err = gOccHandlerJar.DisposeCookie(cookie, &handler))
        return err;
    TakeOff(gOccState.handlerTimeouts, handler);
    TakeOffFiredList(handler);
    Unbind(handler);
    // The handler must be off every list by now, because this may delete it. A running callback
    // holds its own reference and so postpones the deletion.
    ReleaseHandler(handler);
    return kNoErr;
}

static void StopWaiting(occh* handler)
{
    TakeOff(gOccState.handlerTimeouts, handler);
    handler->armed = false;
}

// Returns true if the timer has to wake up earlier than planned.
static bool StartTimeout(occh* handler, int32_t ms)
{
    handler->time = Now() + ms;
    return gOccState.handlerTimeouts.insert(*handler) == gOccState.handlerTimeouts.begin();
}

static MgErr Arm(uint32_t cookie, bool reset, int32_t ms, OrNull<const uint8_t*> mark = nullptr)
{
    ThMutexAcquire(gOccMutex);
    occh* handler = FindHandler(cookie);
    if (!handler || handler->firedLink.is_linked()) {  // if it has fired, its callback will be called anyway
        ThMutexRelease(gOccMutex);
        return handler ? kNoErr : kArgErr;
    }
    StopWaiting(handler);
    if (handler->group != kNoThreadGroup)
        handler->group = CallersGroup();
    Occ* occurrence = handler->occurrence;
    // Read under the lock that also covers the arming. If another thread sets the mark and then
    // calls FireOccurHdlr, either this read sees the mark, or the handler is already armed when
    // that call gets the lock.
    const bool isStopped = mark && __atomic_load_n(mark, __ATOMIC_SEQ_CST);
    handler->timedOut = !occurrence || isStopped;
    if (occurrence && reset)
        handler->seen = occurrence->count;
    // Suppose that seen is 3 and the count is 5. The callback runs now; a plain handler then has
    // seen 5 and waits when armed again, while a strict one has seen 4 and is called once more.
    if (!occurrence || isStopped || occurrence->count != handler->seen) {
        // This releases the lock, and the callback may free the handler and the occurrence. So the
        // local pointer is only compared with null afterwards.
        CallHandler(handler);
        return occurrence ? kNoErr : kOccurGoneErr;
    }
    handler->armed = true;
    bool earlier = ms >= 0 && StartTimeout(handler, ms);
    ThMutexRelease(gOccMutex);
    if (earlier)
        OccurrenceTimerPass();
    return kNoErr;
}

MgErr OnOccurrence(uint32_t handler, Bool32 reset) { return Arm(handler, reset, -1); }
MgErr OnOccurrenceWithTimeout(uint32_t handler, bool reset, int32_t timeoutMs) { return Arm(handler, reset, timeoutMs); }

MgErr OnOccurrenceOrStop(uint32_t handler, bool reset, OrNull<const uint8_t*> stopMarkToKeep, int32_t timeoutMs)
{
    return Arm(handler, reset, timeoutMs, stopMarkToKeep);
}

MgErr CancelOnOccur(uint32_t cookie)
{
    ThMutexHolder lock(gOccMutex);
    occh* handler = FindHandler(cookie);
    if (!handler)
        return kArgErr;
    StopWaiting(handler);
    TakeOffFiredList(handler);
    if (!handler->occurrence)
        return kArgErr;
    // Settings up to now count as answered, also for a strict handler. Otherwise arming without a
    // reset would call back for a setting from before the cancelling.
    handler->seen = handler->occurrence->count;
    return kNoErr;
}

MgErr FireOccurHdlr(uint32_t cookie)
{
    return Firing([=] {
        occh* handler = FindHandler(cookie);
        if (!handler)
            return kArgErr;
        FireHandler(handler, true);
        return kNoErr;
    });
}

// Arming overwrites the flag, so a callback must ask before it arms the handler again. A stale
// cookie gives 0.
int32_t HandlerTimedOut(uint32_t cookie)
{
    ThMutexHolder lock(gOccMutex);
    occh* handler = FindHandler(cookie);
    return handler && handler->timedOut;
}

bool HasTimedWait(const void* argument)
{
    ThMutexHolder lock(gOccMutex);
    // The cast holds because StartTimeout queues only handlers here. A handler armed without a
    // time-out isn't found.
    return std::ranges::any_of(gOccState.handlerTimeouts, [=](const TimerNode& waiting) { return static_cast<const occh&>(waiting).arg == argument; });
}
