/* How clumps wait for each other, and for time to pass. UnitCode.h includes this. */
#pragma once

enum { kTakesBack = 0, kWhenRunEnds = 2, kWhenClumpIsStopped = 6 };  /* RTSetCleanupProc's */

/* What a unit has made to wait with. It keeps that from run to run, so a million calls need no more than the first. */
struct UnitSignal {
    struct UnitSignal* next;
    unsigned waiter, time;  /* the second: an occurrence that is never set. 0: none yet */
    unsigned occurrence;    /* that others may have heard of */
};
struct UnitSignals {
    struct UnitSignal *all, *unused;  /* the second: what this run hasn't asked for yet, on the same list */
};
static struct UnitSignals* SignalsOf(struct DSHeader* dataSpace);

static inline struct UnitSignal* NewSignal(struct UnitSignals* signals)
{
    struct UnitSignal* signal = DSNewPClr(sizeof *signal);
    if (!signal)
        return 0;
    signal->next = __atomic_load_n(&signals->all, __ATOMIC_RELAXED);
    while (!__atomic_compare_exchange_n(&signals->all, &signal->next, signal, 0, __ATOMIC_RELEASE, __ATOMIC_RELAXED)) {
    }
    return signal;
}

/* Clumps that run side by side may ask at the same time. Nothing comes back on the list before the next run. */
static inline struct UnitSignal* TakeSignal(void)
{
    struct UnitSignals* signals = SignalsOf(gDataSpace);
    struct UnitSignal* signal = __atomic_load_n(&signals->unused, __ATOMIC_ACQUIRE);
    while (signal && !__atomic_compare_exchange_n(&signals->unused, &signal, signal->next, 0, __ATOMIC_ACQUIRE, __ATOMIC_ACQUIRE)) {
    }
    return signal ? signal : NewSignal(signals);
}

/* Who still waits for it goes on. The engine may have done that already, at the end of the program that it was made for. */
static inline void EndOccurrence(struct UnitSignal* signal)
{
    if (signal->occurrence && RTSetCleanupProc(DeallocOccur, (void*)signal->occurrence, kTakesBack))
        DeallocOccur(signal->occurrence);
    signal->occurrence = 0;
}

/* Occurrences, by which clumps wait for each other. Each is there until the unit makes it anew in its next run, or the program has
   ended. 0: no memory. */
static inline unsigned NewOccurrence(void)
{
    struct UnitSignal* signal = TakeSignal();
    if (!signal)
        return 0;
    EndOccurrence(signal);
    signal->occurrence = AllocOccur();
    RTSetCleanupProc(DeallocOccur, (void*)signal->occurrence, kWhenRunEnds);
    return signal->occurrence;
}
static inline void SetOccurrence(unsigned occurrence) { Occur(occurrence); }

/* What a clump waits with: for that occurrence, or with 0 only for time to pass. Each clump needs its own. Without memory it is one
   that waits for nothing. No code of the unit runs when the wait is over: the unit might end meanwhile, and be gone. */
enum { kNoWaiter = 1 };
static inline unsigned NewWaiter(unsigned occurrence)
{
    struct UnitSignal* signal = TakeSignal();
    if (!signal)
        return 0;
    if (!occurrence && !signal->time)
        signal->time = AllocOccur();
    occurrence = occurrence ? occurrence : signal->time;
    if (signal->waiter)
        BindOccurHdlr(signal->waiter, occurrence, EnQRunQ, gElement);
    else
        signal->waiter = AllocOccurHdlr(occurrence, EnQRunQ, gElement);
    return signal->waiter;
}

/* "return WaitFor(waiter, 500, Next);" goes on with Next after so many milliseconds (-1: never), or when the occurrence
   is set before; also when the unit is stopped, which Next then has to look for. TimeIsUp(waiter) tells Next which it was. */
static inline ResumePoint WaitFor(unsigned waiter, int milliseconds, ResumePoint (*next)(struct QElement*))
{
    if (RTSetCleanupProc(FireOccurHdlr, (void*)waiter, kWhenClumpIsStopped))
        return next;  /* it is stopped already */
    gElement->resumePoint = next;
    return OnOccurrenceWithTimeoutForExec(waiter, 0, milliseconds, gElement) == kNoWaiter ? next : 0;  /* once it waits, it may go on elsewhere at any time */
}
static inline int TimeIsUp(unsigned waiter) { return HandlerTimedOut(waiter); }

/* Around the runs of a unit. A clump that its run has left behind isn't woken any more. */
static inline void BeginSignals(struct UnitSignals* signals) { signals->unused = signals->all; }
static inline void EndSignals(const struct UnitSignals* signals)
{
    for (const struct UnitSignal* signal = signals->all; signal; signal = signal->next)
        if (signal->waiter)
            CancelOnOccur(signal->waiter);
}
static inline void DisposeSignals(struct UnitSignals* signals)
{
    while (signals->all) {
        struct UnitSignal* signal = signals->all;
        signals->all = signal->next;
        EndOccurrence(signal);
        DeallocOccurHdlr(signal->waiter);
        DeallocOccur(signal->time);
        DSDisposePtr(signal);
    }
}
