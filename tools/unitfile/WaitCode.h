/* How clumps wait for each other, and for time to pass. UnitCode.h includes this. */
#pragma once

enum { kTakesBack = 0, kWhenRunEnds = 2, kWhenClumpIsStopped = 6 };  /* RTSetCleanupProc's */

/* What a unit has made to wait with. It keeps that from run to run, so a million calls need no more than the first. */
enum SignalKind { kBeat, kEar, kTimer, kSignalKinds };  /* an occurrence, what waits for one, what waits for time to pass */
struct UnitSignal {
    struct UnitSignal* next;
    unsigned occurrence, waiter;  /* 0: it has none */
    struct QElement* clump;       /* that waits with it; null: it isn't in use */
    unsigned heard, name;         /* the occurrence that an ear listens to, and the number that the program has for the ear; of a timer, where its clump has it */
};
struct UnitSignals {
    struct UnitSignal *all[kSignalKinds], *unused[kSignalKinds];  /* the second: what this run hasn't asked for yet, on the same list. Timers: none */
    void* callRecord;  /* for the next call of a unit that is chosen while the program runs: References.h; 0: there is none yet */
    struct ClumpState {
        ResumePoint (*next)(struct QElement*);  /* where it goes on when its wait is over; null: it doesn't wait */
        struct UnitSignal* timer;               /* its own */
        unsigned calls;                         /* which units it has called in this run, a bit for each line "call" */
    } clumps[];  /* the last one is for code that runs in none */
};
static struct UnitSignals* SignalsOf(struct DSHeader* dataSpace);

static inline struct ClumpState* OwnClumpState(void) { return &SignalsOf(gDataSpace)->clumps[ClumpNumber()]; }

/* Around a wait: it is known of a clump whether it waits. */
static ResumePoint GoOnBehindWait(struct QElement* element)
{
    struct ClumpState* state = OwnClumpState();
    ResumePoint (*next)(struct QElement*) = state->next;
    state->next = 0;
    return next ? next(gElement) : 0;  /* none: its run has ended without it */
}
static inline void LetClumpWait(ResumePoint (*next)(struct QElement*))
{
    OwnClumpState()->next = next;
    gElement->resumePoint = GoOnBehindWait;
}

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

/* The clump's own, which waits only for time to pass: its occurrence is never set. The unit keeps it. 0: no memory. */
static __attribute__((noinline)) unsigned OwnTimer(void)
{
    struct UnitSignal** own = &OwnClumpState()->timer;
    struct UnitSignal* timer = *own = *own ? *own : NewSignal(&SignalsOf(gDataSpace)->all[kTimer]);
    if (!timer)
        return 0;
    timer->clump = gElement;
    timer->name = (unsigned)own;
    if (!timer->occurrence)
        timer->occurrence = AllocOccur();
    if (!timer->waiter && timer->occurrence)
        timer->waiter = AllocOccurHdlr(timer->occurrence, EnQRunQ, gElement);
    return timer->waiter;
}

/* The clump's ear for the occurrence, known by that name, or by a new one if it is 0. It has heard what was set since the occurrence was
   made. No code of the unit runs when a wait is over: the unit might end meanwhile, and be gone. 0: no memory. */
static inline unsigned NewEar(unsigned occurrence, unsigned name)
{
    struct UnitSignal* ear = TakeSignal(kEar);
    if (!ear)
        return 0;
    if (ear->waiter) {
        BindOccurHdlr(ear->waiter, 0, EnQRunQ, gElement);  /* it forgets what it has heard */
        BindOccurHdlr(ear->waiter, occurrence, EnQRunQ, gElement);
    } else {
        ear->waiter = AllocOccurHdlr(occurrence, EnQRunQ, gElement);
    }
    ear->heard = occurrence;
    ear->name = name ? name : ear->waiter;
    __atomic_store_n(&ear->clump, gElement, __ATOMIC_RELEASE);
    return ear->waiter;
}
/* What a clump waits with for that occurrence. For time to pass it needs none: then 0 will do. */
static inline unsigned NewWaiter(unsigned occurrence) { return occurrence ? NewEar(occurrence, 0) : OwnTimer(); }

/* What the calling clump waits with. Another one may have made the waiter, or none. */
static __attribute__((noinline)) unsigned OwnWaiter(unsigned waiter)
{
    struct UnitSignals* signals = SignalsOf(gDataSpace);
    unsigned heard = 0;
    for (struct UnitSignal* timer = __atomic_load_n(&signals->all[kTimer], __ATOMIC_ACQUIRE); timer && waiter; timer = timer->next)
        if (timer->waiter == waiter)
            waiter = 0;
    if (!waiter)
        return OwnTimer();
    struct UnitSignal* ear = __atomic_load_n(&signals->all[kEar], __ATOMIC_ACQUIRE);
    for (; ear && ear != __atomic_load_n(&signals->unused[kEar], __ATOMIC_ACQUIRE); ear = ear->next) {
        struct QElement* clump = __atomic_load_n(&ear->clump, __ATOMIC_ACQUIRE);
        if (!clump || ear->name != waiter)
            continue;
        if (clump == gElement)
            return ear->waiter;
        heard = ear->heard;
    }
    return heard ? NewEar(heard, waiter) : waiter;
}

/* Limits of time are milliseconds, or kForEver. Another time below 0 has passed: who is late goes on at once. Only a -1 that is written
   there means kForEver, too. */
enum { kForEver = -0x7FFFFFFF - 1 };
#define TIME_LIMIT(milliseconds) __builtin_choose_expr(__builtin_constant_p(milliseconds), (milliseconds) == -1 ? kForEver : (int)(milliseconds), (milliseconds))
static inline int LimitForEngine(int milliseconds) { return milliseconds == kForEver ? -1 : milliseconds < 0 ? 0 : milliseconds; }

/* "return WaitFor(waiter, 500, Next);" goes on with Next after so many milliseconds, or when the occurrence
   is set before; also when the unit is stopped, which Next then has to look for. TimeIsUp(waiter) tells Next which it was. */
static inline MUST_BE_RETURNED ResumePoint WaitFor(unsigned waiter, int milliseconds, ResumePoint (*next)(struct QElement*))
{
    enum { kNoWaiter = 1 };
    for (unsigned own = OwnWaiter(waiter), tried = 0; own && own != tried; tried = own, own = OwnTimer()) {
        if (RTSetCleanupProc(FireOccurHdlr, (void*)own, kWhenClumpIsStopped))
            return next;  /* it is stopped already */
        LetClumpWait(next);
        if (OnOccurrenceWithTimeoutForExec(own, 0, LimitForEngine(milliseconds), gElement) != kNoWaiter)
            return 0;  /* it may go on elsewhere already */
        OwnClumpState()->next = 0;
    }
    return next;
}
#define WaitFor(waiter, milliseconds, next) WaitFor(waiter, TIME_LIMIT(milliseconds), next)
static inline int TimeIsUp(unsigned waiter) { return HandlerTimedOut(OwnWaiter(waiter)); }

/* -- Clumps start others, which may have ended before, anywhere in their code. */

static inline int IsClumpCalling(struct QElement* clump)
{
    const struct DSInit* init = (const struct DSInit*)(gDataSpace + 1);
    struct DSHeader** const* call = (struct DSHeader** const*)UNIT_AT(init->callOffsets);
    for (int i = 0; i < init->callOffsetCount; i++, call += 2)
        if (*call && **call && (**call)->running && (**call)->entry.caller == clump)
            return 1;
    return 0;
}
static inline void StartClump(int number, const char* name, ResumePoint (*run)(struct QElement*))
{
    struct QElement* clump = &gDataSpace->clumps[number];
    if (clump->queuedLevel || SignalsOf(gDataSpace)->clumps[number].next || IsClumpCalling(clump)) {
        Print("Start_%s() did nothing: %s still runs", name, name);
        return;
    }
    clump->resumePoint = run;
    CondSchedClmp(clump, -1, 1, 0, gElement);
}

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
    for (int kind = 0; kind < kTimer; kind++)
        signals->unused[kind] = signals->all[kind];
    for (unsigned i = 0; i <= gDataSpace->clumpCount; i++) {
        signals->clumps[i].next = 0;
        signals->clumps[i].calls = 0;
    }
}
static inline int HasSignals(const struct UnitSignals* signals) 
{
    return ((unsigned)signals->all[kBeat] | (unsigned)signals->all[kEar] | (unsigned)signals->all[kTimer]) != 0;
}
static __attribute__((noinline)) void EndSignals(struct UnitSignals* signals)
{
    for (struct UnitSignal **link = &signals->all[kTimer], *timer; (timer = *link);) {
        if (timer->clump) {
            CancelOnOccur(timer->waiter);
            timer->clump = 0;
            link = &timer->next;
            continue;
        }
        *link = timer->next;
        *(struct UnitSignal**)timer->name = timer->next = 0;
        DisposeSignals(timer, kTimer);
    }
    for (int kind = 0; kind < kTimer; kind++) {
        struct UnitSignal** link = &signals->all[kind];
        for (; *link != signals->unused[kind]; link = &(*link)->next) {
            CancelOnOccur((*link)->waiter);
            (*link)->clump = 0;
        }
        *link = 0;
        DisposeSignals(signals->unused[kind], kind);
        signals->unused[kind] = 0;
    }
}
static inline void EndAllSignals(struct UnitSignals* signals)
{
    for (int kind = 0; kind < kTimer; kind++)
        signals->unused[kind] = signals->all[kind];
    EndSignals(signals);
    DisposeSignals(signals->all[kTimer], kTimer);
    signals->all[kTimer] = 0;
    DSDisposePtr(signals->callRecord);
    signals->callRecord = 0;
}
