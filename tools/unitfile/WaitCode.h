/* How clumps wait for each other, and for time to pass. UnitCode.h includes this. */
#pragma once

enum { kTakesBack = 0, kWhenRunEnds = 2, kWhenClumpIsStopped = 6 };  /* RTSetCleanupProc's */

/* What a unit has made to wait with. It keeps that from run to run, so a million calls need no more than the first. */
enum SignalKind { kBeat, kEar, kTimer, kSignalKinds };  /* an occurrence, what waits for one, what waits for time to pass */
struct UnitSignal {
    struct UnitSignal* next;
    unsigned occurrence, waiter;  /* 0: it has none */
};
struct UnitSignals {
    struct UnitSignal *all[kSignalKinds], *unused[kSignalKinds];  /* the second: what this run hasn't asked for yet, on the same list */
    void* callRecord;  /* for the next call of a unit that is chosen while the program runs: References.h; 0: there is none yet */
};
static struct UnitSignals* SignalsOf(struct DSHeader* dataSpace);

static inline struct UnitSignal* NewSignal(struct UnitSignal** all)
{
    struct UnitSignal* signal = DSNewPClr(sizeof *signal);
    if (!signal)
        return 0;
    signal->next = __atomic_load_n(all, __ATOMIC_RELAXED);
    while (!__atomic_compare_exchange_n(all, &signal->next, signal, 0, __ATOMIC_RELEASE, __ATOMIC_RELAXED)) {
    }
    return signal;
}

/* Clumps that run side by side may ask at the same time. Nothing comes back on the list before the next run. */
static inline struct UnitSignal* TakeSignal(enum SignalKind kind)
{
    struct UnitSignals* signals = SignalsOf(gDataSpace);
    struct UnitSignal** unused = &signals->unused[kind];
    struct UnitSignal* signal = __atomic_load_n(unused, __ATOMIC_ACQUIRE);
    while (signal && !__atomic_compare_exchange_n(unused, &signal, signal->next, 0, __ATOMIC_ACQUIRE, __ATOMIC_ACQUIRE)) {
    }
    return signal ? signal : NewSignal(&signals->all[kind]);
}

/* Who still waits for it goes on. The engine may have done that already, at the end of the program that it was made for. */
static inline void EndOccurrence(struct UnitSignal* beat)
{
    if (beat->occurrence && RTSetCleanupProc(DeallocOccur, (void*)beat->occurrence, kTakesBack))
        DeallocOccur(beat->occurrence);
    beat->occurrence = 0;
}

/* Occurrences, by which clumps wait for each other. Each is there until the unit makes it anew in its next run, or the program has
   ended. 0: no memory. */
static inline unsigned NewOccurrence(void)
{
    struct UnitSignal* beat = TakeSignal(kBeat);
    if (!beat)
        return 0;
    EndOccurrence(beat);
    beat->occurrence = AllocOccur();
    if (beat->occurrence)
        RTSetCleanupProc(DeallocOccur, (void*)beat->occurrence, kWhenRunEnds);
    return beat->occurrence;
}
static inline void SetOccurrence(unsigned occurrence) { Occur(occurrence); }

/* What a clump waits with: for that occurrence, or with 0 only for time to pass. Each clump needs its own. Without memory it is one
   that waits for nothing. No code of the unit runs when the wait is over: the unit might end meanwhile, and be gone. */
enum { kNoWaiter = 1 };
static inline unsigned NewWaiter(unsigned occurrence)
{
    struct UnitSignal* ear = TakeSignal(occurrence ? kEar : kTimer);
    if (!ear)
        return 0;
    if (!occurrence)  /* its own is never set */
        occurrence = ear->occurrence = ear->occurrence ? ear->occurrence : AllocOccur();
    if (ear->waiter) {
        BindOccurHdlr(ear->waiter, 0, EnQRunQ, gElement);  /* it has heard nothing yet, as a new one */
        BindOccurHdlr(ear->waiter, occurrence, EnQRunQ, gElement);
    } else {
        ear->waiter = AllocOccurHdlr(occurrence, EnQRunQ, gElement);
    }
    return ear->waiter;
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

static inline void DisposeSignals(struct UnitSignal* signal, enum SignalKind kind)
{
    while (signal) {
        struct UnitSignal* next = signal->next;
        if (kind == kBeat)
            EndOccurrence(signal);
        DeallocOccurHdlr(signal->waiter);
        DeallocOccur(signal->occurrence);
        DSDisposePtr(signal);
        signal = next;
    }
}

/* Around the runs of a unit, which keeps what its last one needed. A clump that its run has left behind isn't woken any more. */
static inline void BeginSignals(struct UnitSignals* signals)
{
    for (int kind = 0; kind < kSignalKinds; kind++)
        signals->unused[kind] = signals->all[kind];
}
static inline int HasSignals(const struct UnitSignals* signals) 
{
    return ((unsigned)signals->all[kBeat] | (unsigned)signals->all[kEar] | (unsigned)signals->all[kTimer]) != 0;
}
static __attribute__((noinline)) void EndSignals(struct UnitSignals* signals)
{
    for (int kind = 0; kind < kSignalKinds; kind++) {
        struct UnitSignal** link = &signals->all[kind];
        for (; *link != signals->unused[kind]; link = &(*link)->next)
            CancelOnOccur((*link)->waiter);
        *link = 0;
        DisposeSignals(signals->unused[kind], kind);
        signals->unused[kind] = 0;
    }
}
static inline void EndAllSignals(struct UnitSignals* signals)
{
    BeginSignals(signals);
    EndSignals(signals);
    DSDisposePtr(signals->callRecord);
    signals->callRecord = 0;
}
