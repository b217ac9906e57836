/* Lets clumps wait for each other and for time to pass. UnitCode.h includes this file. */
#pragma once

enum { kTakesBack = 0, kWhenRunEnds = 2, kWhenClumpIsStopped = 6 };  /* modes of RTSetCleanupProc */

/* Something that a unit has created for waiting. The unit keeps it for its next runs, so that a million calls
   need no more memory than the first. */
/* An occurrence, a waiter for an occurrence, and a waiter for time to pass. */
enum SignalKind { kBeatSignal, kEarSignal, kTimerSignal, kSignalKinds };
struct UnitSignal {
    struct UnitSignal* next;
    unsigned occurrence, waiter;  /* 0 if there is none */
    struct QElement* clump;       /* the clump that waits with it; null if it isn't in use */
    /* For an ear, heard is its occurrence, and name the number by which the program knows it. For a timer,
       name is the address of the clump's pointer to it. */
    unsigned heard, name;
};
struct ClumpState;
struct UnitSignals {
    /* "unused" is the part of the list "all" that this run hasn't requested yet; there is none for timers. */
    struct UnitSignal *all[kSignalKinds], *unused[kTimerSignal];
    void (*endOfRun)(struct UnitSignals*);  /* null if the unit has never needed a signal */
    /* Record for the next CallUnit (see References.h); 0 if there is none yet. */
    void* callRecord;
    struct QElement* ending;  /* the clump that ends the run; null if none has begun to */
    unsigned endsSince;       /* when it first wanted to end a run that is being stopped; 0 if it hasn't yet */
    short needsTimerOnlyToEnd;  /* for the clump that ends the run */
    unsigned char isStarting;   /* whether a clump is being started */
    void (*disposeQueueWaits)(struct ClumpState*);  /* null if no clump has a wait of its own for queues */
    struct ClumpState {
        ResumePoint (*next)(struct QElement*);  /* function with which the clump continues after its wait; null if it isn't waiting */
        struct UnitSignal* timer;               /* the clump's own timer */
        /* The clump's own waits for a queue, to take out and to put in, and the last of them that it used. */
        struct QueueWait *queueWaits[2], *lastQueueWait;
        /* For a call of a unit that runs elsewhere: the unit, and the function with which the clump continues. */
        Gexon* called;
        ResumePoint (*afterCall)(struct QElement*);
        unsigned knowsOfStop : 1;  /* whether IsStopped has returned 1 to it in this run, or to the clump that has started it */
        unsigned refused : 2;      /* 0 if no call has been refused yet, 1 after a first one, 2 if the console says that calls do nothing */
        int networkError : 29, referenceError;  /* results of the last calls; see NetworkError and ReferenceError */
    } clumps[];  /* the last one is for code that doesn't run in a clump */
};
_Static_assert(sizeof(struct UnitSignals) == kSignalsSize && sizeof(struct ClumpState) == kClumpStateSize, "see Sizes.h");
static struct UnitSignals* SignalsOf(struct DSHeader* dataSpace);
/* Returns words with one bit for each line "call" and "function": whether the clump has made this call in the current run.
   The words of the last clump end where the signals begin. */
static unsigned* CallsOf(unsigned clump);

static inline struct ClumpState* OwnClumpState(void) { return &SignalsOf(gDataSpace)->clumps[ClumpNumber()]; }

/* GoOnBehindWait and LetClumpWait record whether a clump is waiting. */
static ResumePoint GoOnBehindWait(struct QElement* element)
{
    struct ClumpState* state = OwnClumpState();
    ResumePoint (*next)(struct QElement*) = state->next;
    state->next = 0;
    return next ? next(gElement) : 0;  /* null if the run has ended without this clump */
}
static inline void LetClumpWait(ResumePoint (*next)(struct QElement*))
{
    OwnClumpState()->next = next;
    gElement->resumePoint = GoOnBehindWait;
}

static void EndSignals(struct UnitSignals* signals);
static int UnitDispose(struct DSHeader* dataSpace);

/* Call before the unit keeps something beyond its run. The engine then disposes of it together with the unit. The
   code of units that never wait contains none of the functions for that. */
static inline void KeepUntilDisposed(void) { gDataSpace->procs[kProcDispose] = (CodeProc)UnitDispose; }

static inline struct UnitSignal* NewUnitSignal(struct UnitSignal** all)
{
    KeepUntilDisposed();
    SignalsOf(gDataSpace)->endOfRun = EndSignals;
    struct UnitSignal* signal = DSNewPClr(sizeof *signal);
    if (!signal)
        return 0;
    signal->next = __atomic_load_n(all, __ATOMIC_RELAXED);
    while (!__atomic_compare_exchange_n(all, &signal->next, signal, 0, __ATOMIC_RELEASE, __ATOMIC_RELAXED)) {
    }
    return signal;
}

/* Returns an unused signal, or a new one. Clumps that run at the same time may call this. No signal returns
   to the list before the next run. */
static inline struct UnitSignal* TakeUnitSignal(enum SignalKind kind)
{
    struct UnitSignals* signals = SignalsOf(gDataSpace);
    struct UnitSignal** unused = &signals->unused[kind];
    struct UnitSignal* signal = __atomic_load_n(unused, __ATOMIC_ACQUIRE);
    while (signal && !__atomic_compare_exchange_n(unused, &signal, signal->next, 0, __ATOMIC_ACQUIRE, __ATOMIC_ACQUIRE)) {
    }
    return signal ? signal : NewUnitSignal(&signals->all[kind]);
}

/* Frees the occurrence; clumps that still wait for it continue. The engine may have freed it already, if the
   program for which it was created has ended. */
static inline void EndOccurrence(struct UnitSignal* beat)
{
    if (beat->occurrence && RTSetCleanupProc(DeallocOccur, (void*)beat->occurrence, kTakesBack))
        DeallocOccur(beat->occurrence);
    beat->occurrence = 0;
}

/* Returns a new occurrence, by which clumps can wait for each other, or 0 if there is no memory. It exists
   until the unit creates it again in its next run, or until the program ends. */
static inline unsigned NewOccurrence(void)
{
    struct UnitSignal* beat = TakeUnitSignal(kBeatSignal);
    if (!beat)
        return 0;
    EndOccurrence(beat);
    beat->occurrence = AllocOccur();
    if (beat->occurrence)
        RTSetCleanupProc(DeallocOccur, (void*)beat->occurrence, kWhenRunEnds);
    return beat->occurrence;
}
static inline void SetOccurrence(unsigned occurrence) { Occur(occurrence); }

/* Returns the clump's own timer, which only waits for time to pass: its occurrence is never set. The unit
   keeps the timer. Returns 0 if there is no memory. */
static __attribute__((noinline)) unsigned OwnTimer(void)
{
    struct UnitSignal** own = &OwnClumpState()->timer;
    struct UnitSignal* timer = *own = *own ? *own : NewUnitSignal(&SignalsOf(gDataSpace)->all[kTimerSignal]);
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

/* Returns a waiter by which the clump listens to the occurrence, or 0 if there is no memory. The program
   knows the waiter by name; if name is 0, it gets a new one. It also notices if the occurrence was set before
   this call. When a wait ends, none of the unit's code runs, because the unit might end at this moment and be
   freed. */
static inline unsigned NewEar(unsigned occurrence, unsigned name)
{
    struct UnitSignal* ear = TakeUnitSignal(kEarSignal);
    if (!ear)
        return 0;
    if (ear->waiter) {
        BindOccurHdlr(ear->waiter, 0, EnQRunQ, gElement);  /* clears what it has noticed so far */
        BindOccurHdlr(ear->waiter, occurrence, EnQRunQ, gElement);
    } else {
        ear->waiter = AllocOccurHdlr(occurrence, EnQRunQ, gElement);
    }
    ear->heard = occurrence;
    ear->name = name ? name : ear->waiter;
    __atomic_store_n(&ear->clump, gElement, __ATOMIC_RELEASE);
    return ear->waiter;
}
/* Returns what a clump needs to wait for the occurrence. To wait only for time to pass, pass 0 to WaitFor
   instead. */
static inline unsigned NewWaiter(unsigned occurrence) { return occurrence ? NewEar(occurrence, 0) : OwnTimer(); }

/* Returns the calling clump's own waiter for the same occurrence. The given waiter may belong to another
   clump, or be 0. */
static __attribute__((noinline)) unsigned OwnWaiter(unsigned waiter)
{
    struct UnitSignals* signals = SignalsOf(gDataSpace);
    unsigned heard = 0;
    for (struct UnitSignal* timer = __atomic_load_n(&signals->all[kTimerSignal], __ATOMIC_ACQUIRE); timer && waiter; timer = timer->next)
        if (timer->waiter == waiter)
            waiter = 0;
    if (!waiter)
        return OwnTimer();
    struct UnitSignal* ear = __atomic_load_n(&signals->all[kEarSignal], __ATOMIC_ACQUIRE);
    for (; ear && ear != __atomic_load_n(&signals->unused[kEarSignal], __ATOMIC_ACQUIRE); ear = ear->next) {
        struct QElement* clump = __atomic_load_n(&ear->clump, __ATOMIC_ACQUIRE);
        if (!clump || ear->name != waiter)
            continue;
        if (clump == gElement)
            return ear->waiter;
        heard = ear->heard;
    }
    return heard ? NewEar(heard, waiter) : waiter;
}

/* A time limit is a number of milliseconds, or kForEver. If a computed limit is below 0, the time has already
   passed, and the clump continues at once. Only a constant -1 in the code also means kForEver. The compiler
   rejects fractions, such as half a second, and values that may be some. It also rejects constants that an int can't hold;
   in a constant expression such as 25 * 24 * 3600 * 1000 they have become negative. The result of kPeriod - kPulse may be
   negative, too, but not by hours. With "+ 0" a condition such as !isFast isn't compared with -1, of which the compiler warns. */
enum { kForEver = -0x7FFFFFFF - 1, kIsReal = 8 };
int UseFraction(void) __attribute__((error("a time is a whole number of milliseconds. For a number of seconds, write (int)(1000 * seconds)")));
int UseLongTime(void) __attribute__((error("a time is from 0 to 0x7FFFFFFF milliseconds, which is 24 days. For a longer one, wait several times")));
#define CONSTANT_LIMIT(milliseconds)                                                          \
    ((milliseconds) + 0 == -1 || (double)(milliseconds) == kForEver ? kForEver                \
     : (milliseconds) != (long long)(milliseconds) ? UseFraction()                            \
     : (double)(milliseconds) > 0x7FFFFFFF || (double)(milliseconds) < -3600000 ? UseLongTime() : (int)(milliseconds))
#define COMPUTED_LIMIT(milliseconds) __builtin_choose_expr(__builtin_classify_type(milliseconds) == kIsReal, UseFraction(), (milliseconds))
#define TIME_LIMIT(milliseconds) __builtin_choose_expr(__builtin_constant_p(milliseconds), CONSTANT_LIMIT(milliseconds), COMPUTED_LIMIT(milliseconds))
static inline int LimitForEngine(int milliseconds) { return milliseconds == kForEver ? -1 : milliseconds < 0 ? 0 : milliseconds; }
/* For calls that don't wait once the clump has been stopped, but still get what is there. */
static inline int LimitWhileRunning(int milliseconds) { return IsBeingStopped() ? 0 : LimitForEngine(milliseconds); }

/* The engine waits for clumps that pause between their last steps (HaveStoppedLastSteps), but not for the one that ends the run and only waits for
   others. It knows that one by its pauses of 1 ms; all others are longer. */
enum { kLeastPause = 2 };
/* Once a clump knows that it has been stopped, its calls last as long as ever, but 10 s at most: it may have to switch off what the program
   controls. Returns how long a call may still last, in milliseconds; for a clump that doesn't know yet, this is mostUnaware at most. */
static inline int LimitThoughStopped(int milliseconds, int mostUnaware)
{
    enum { kLastStep = 10000 };
    const unsigned limit = LimitForEngine(milliseconds);  /* kForEver is the longest */
    const unsigned most = OwnClumpState()->knowsOfStop ? kLastStep : mostUnaware;
    return limit < most ? limit : most;
}
/* Continues with next after a pause, which no stop ends. */
static __attribute__((noinline, unused)) ResumePoint GoOnThoughStopped(int milliseconds, ResumePoint (*next)(struct QElement*))
{
    const unsigned timer = IsSubroutine() ? 0 : OwnTimer();
    if (!timer)
        return next;
    LetClumpWait(next);
    OnOccurrenceWithTimeoutForExec(timer, 0, milliseconds < kLeastPause ? kLeastPause : milliseconds, 0);
    return 0;
}
/* Returns how long WaitFor may still last. An occurrence may never come any more. A clump that has never asked IsStopped may be a loop that would fill a
   disk with its rows. But it may also have heard of the stop from another clump, by a kept value. */
static __attribute__((noinline)) int PauseThoughStopped(unsigned waiter, int milliseconds)
{
    enum { kMoment = 10, kMayHaveHeard = 1000 };
    const struct UnitSignals* signals = SignalsOf(gDataSpace);
    const struct UnitSignal* timer = OwnClumpState()->timer;
    int isKnown = 0;
    for (unsigned i = 0; i <= gDataSpace->clumpCount; i++)
        isKnown |= signals->clumps[i].knowsOfStop;
    const int limit = LimitThoughStopped(milliseconds, isKnown ? kMayHaveHeard : kMoment);
    if (limit > kMoment && (!timer || timer->waiter != waiter))
        return kMoment;
    return limit == 1 && signals->ending != gElement ? kLeastPause : limit;
}

/* "return WaitFor(waiter, 500, Next);" continues with Next after 500 milliseconds, or earlier if the
   occurrence is set or the unit is stopped. Next must check IsStopped. Once that has returned 1, the clump still waits
   for time to pass, for 10 s at most, but only a moment for an occurrence. TimeIsUp(waiter) tells whether the time limit
   passed. */
static inline MUST_BE_RETURNED ResumePoint WaitFor(unsigned waiter, int milliseconds, ResumePoint (*next)(struct QElement*))
{
    enum { kNoWaiter = 1 };
    for (unsigned own = OwnWaiter(waiter), tried = 0; own && own != tried; tried = own, own = OwnTimer()) {
        const int isStopped = RTSetCleanupProc(FireOccurHdlr, (void*)own, kWhenClumpIsStopped);
        if (isStopped && IsSubroutine())
            return next;
        LetClumpWait(next);
        const int limit = isStopped ? PauseThoughStopped(own, milliseconds) : LimitForEngine(milliseconds);
        if (OnOccurrenceWithTimeoutForExec(own, 0, limit, isStopped ? 0 : gElement) != kNoWaiter)
            return 0;  /* the clump may already run on another thread */
        OwnClumpState()->next = 0;
    }
    return next;
}
void UseNumberAsWaiter(void) __attribute__((error("the time is the second argument; the first is 0 or a waiter")));
#define CHECK_WAITER(waiter) (__builtin_constant_p(waiter) && (waiter) ? UseNumberAsWaiter() : (void)0)
#define WaitFor(waiter, milliseconds, next) (CHECK_WAITER(waiter), WaitFor(waiter, TIME_LIMIT(milliseconds), next))
static inline int TimeIsUp(unsigned waiter) { return HandlerTimedOut(OwnWaiter(waiter)); }

static __attribute__((noinline, unused)) void NoteKnownStop(void) { OwnClumpState()->knowsOfStop = 1; }
/* Not part of RefuseCall, where the compiler can separate the two halves of the text's address. Tests that write both as a pair need
   them together (see PairedHalves.h), and some units have no other address. */
static __attribute__((noinline, unused)) void TellOfRefusedCalls(void)
{
    Print("A call did nothing: the program has been stopped, and can't run other units any more");
}
static __attribute__((noinline, unused)) void RefuseCall(void)
{
    gElement->paramTable = (void*)&kRefusedCall;
    enum { kTold = 2 };
    struct ClumpState* state = OwnClumpState();
    if (state->refused == kTold)
        return;
    state->refused = state->knowsOfStop ? kTold : state->refused + 1;  /* a stop can meet any call, but who goes on calling hasn't noticed it */
    if (state->refused == kTold)
        TellOfRefusedCalls();
}

static __attribute__((noinline, unused)) void BeginCallElsewhere(struct DSHeader* callee, ResumePoint (*next)(struct QElement*))
{
    struct ClumpState* state = OwnClumpState();
    state->called = callee->unit;
    state->afterCall = next;
    ((struct KQParamTable*)gElement->paramTable)->unit = 0;
    gElement->resumePoint = LeaveCallElsewhere;
}
static ResumePoint LeaveCallElsewhere(struct QElement* element)
{
    struct ClumpState* state = OwnClumpState();
    struct KQParamTable* call = gElement->paramTable;
    if (!call->unit) {
        call->unit = state->called;
        RefuseCall();
    }
    return state->afterCall(gElement);
}

/* -- Other clumps: what they do at present, and starting them. */

/* Also returns 1 for a clump that has stopped the program with an error, and continues when the others have been told to stop. */
static inline int IsClumpCalling(struct QElement* clump)
{
    __atomic_thread_fence(__ATOMIC_ACQUIRE);  /* reads everything anew, and before what is read next */
    const struct DSInit* init = (const struct DSInit*)(gDataSpace + 1);
    struct DSHeader** const* call = (struct DSHeader** const*)UNIT_AT(init->callOffsets);
    for (int i = 0; i < init->callOffsetCount; i++, call += 2)
        if (*call && **call && (**call)->running && (**call)->entry.caller == clump)
            return 1;
    return METHOD_OF(clump) != 0 || ((volatile struct QElement*)clump)->state == kQESuspended;
}
/* Returns whether a thread runs the clump. For a moment this is also true when it has just ended or begun to
   wait. */
static inline int IsClumpRunning(struct QElement* clump)
{
    const struct EContext* runner = *(struct EContext* volatile*)&clump->runner;
    return runner && RUNNING_OF(runner) == clump;
}
/* Returns whether the clump is about to run, waits for its turn to call a unit, or has called one. */
static inline int IsClumpDue(struct QElement* clump)
{
    return *(volatile uint8_t*)&clump->isDue || IsClumpCalling(clump);
}
/* Returns whether the clump has work left. A clump that returns from a call at this moment runs again before the call
   counts as over, so this looks at calls before and after: otherwise it could miss both. One that was queued meanwhile
   has work, too. */
static inline int IsClumpBusy(struct QElement* clump)
{
    const volatile uint8_t* const timesDue = &clump->timesDue;
    const uint8_t before = *timesDue;
    return IsClumpCalling(clump) || IsClumpDue(clump) || IsClumpRunning(clump) || IsClumpCalling(clump) || *timesDue != before;
}

/* A clump begins without the results of calls that it made before it last ended: see NetworkError, ReferenceError,
   QueueTimeIsUp and CallError. */
static inline void ForgetResults(struct ClumpState* state, struct QElement* clump)
{
    state->networkError = state->referenceError = 0;
    state->lastQueueWait = 0;
    if (clump->paramTable == &kRefusedCall)
        clump->paramTable = 0;
}

/* A clump that has told others of its end still runs for a moment, which is long on a busy machine. The function behind Enqueue may even have
   to wait for its turn. So this waits for it, but not for a clump that computes, which goes on from function to function, or that is in an
   outside library. */
static inline void AwaitEndOf(struct QElement* clump)
{
    enum { kMostSteps = 20, kLongestTurn = 1000, kLongestEnd = 10000 };
    const unsigned inLibrary = ~0u;
    const volatile unsigned* const stage = &clump->stage;
    const volatile uint8_t *const isDue = &clump->isDue, *const steps = &clump->timesDue;
    const uint8_t before = *steps;
    const unsigned begun = MilliSecs();
    while ((uint8_t)(*steps - before) < kMostSteps && (IsClumpRunning(clump) || *isDue == kDueToRun || IsClumpRunning(clump)) &&
           *stage != inLibrary && MilliSecs() - begun < (*isDue ? kLongestTurn : kLongestEnd))
        if (*isDue || MilliSecs() != begun)
            RealWait(0, MilliSecs() + 1, MilliSecs(), 0);  /* the clump may need this thread or its processor */
}

/* Starts a clump, from anywhere in the code but the clump itself, which would run twice then. Only one at a time looks whether a clump is
   idle and starts it: others would find it idle, too. */
static __attribute__((noinline, unused)) void StartClump(int number, const char* name, ResumePoint (*run)(struct QElement*))
{
    struct QElement* clump = &gDataSpace->clumps[number];
    struct UnitSignals* signals = SignalsOf(gDataSpace);
    if (clump != gElement)
        AwaitEndOf(clump);
    while (__atomic_exchange_n(&signals->isStarting, 1, __ATOMIC_ACQUIRE))
        RealWait(0, MilliSecs() + 1, MilliSecs(), 0);  /* a critical clump must let the one go on that has the turn */
    struct ClumpState* state = &signals->clumps[number];
    const int isBusy = clump == gElement || IsClumpBusy(clump) || state->next;
    if (!isBusy) {
        ForgetResults(state, clump);
        clump->resumePoint = run;
        state->knowsOfStop |= OwnClumpState()->knowsOfStop;
        CondSchedClmp(clump, -1, 1, 0, gElement);
    }
    __atomic_store_n(&signals->isStarting, 0, __ATOMIC_RELEASE);
    if (clump == gElement)
        Print("Start_%s() did nothing: %s can't start itself. Let the same clump begin each round", name, name);
    else if (isBusy)
        Print("Start_%s() did nothing: %s still runs", name, name);
}

static inline void DisposeQueueWaits(struct UnitSignals* signals, unsigned clumpCount)
{
    for (unsigned i = 0; signals->disposeQueueWaits && i <= clumpCount; i++)
        signals->disposeQueueWaits(&signals->clumps[i]);
}

/* A clump that waits is left behind, unless the run is being stopped: it may have last steps to do then. One that knows of the stop has a minute for
   them, as it may be braking; another one may be a loop that never ends. */
static inline int IsOtherBusy(struct UnitSignals* signals, unsigned number, struct QElement* clump)
{
    enum { kForLastSteps = 60000, kForUnaware = 10000 };
    struct ClumpState* state = &signals->clumps[number];
    if (clump == gElement)
        return 0;
    const int hasTime = IsBeingStopped() && (int)(MilliSecs() - signals->endsSince) < (state->knowsOfStop ? kForLastSteps : kForUnaware);
    return (hasTime ? __atomic_load_n(&state->next, __ATOMIC_SEQ_CST) : __atomic_exchange_n(&state->next, 0, __ATOMIC_SEQ_CST)) || IsClumpBusy(clump);
}
static inline int AreOthersBusy(struct UnitSignals* signals)
{
    int isBusy = IsWritten(kRunsInCallee) && IsOtherBusy(signals, gDataSpace->clumpCount, &gDataSpace->entry.callee);
    for (unsigned i = 0; i < gDataSpace->clumpCount; i++)
        isBusy |= IsOtherBusy(signals, i, &gDataSpace->clumps[i]);
    return isBusy;
}
/* After this nothing wakes the other clumps: they would go on in the next run. To cancel the waits isn't enough, as a thread may
   be waking a clump at this moment. The engine waits for that if it frees the waiter with the record of a queue's wait. */
static inline void EndWaitsOfOthers(struct UnitSignals* signals)
{
    enum { kWordsOfRecord = 15 };
    for (int kind = kEarSignal; kind < kSignalKinds; kind++)
        for (struct UnitSignal* signal = signals->all[kind]; signal; signal = signal->next)
            if (signal->clump && signal->clump != gElement) {
                unsigned record[kWordsOfRecord] = {0, 0, signal->waiter};
                UninitRelaunchData(record);
                signal->waiter = 0;
            }
}
/* Returns whether the clump may end the run now. Others that wait are left behind, and never continue. Others that
   are busy would use the unit after its end. One that begins or ends a call at this moment could be missed, so this
   looks again and again once one was busy. */
static __attribute__((noinline)) int MayEndRun(int isFirstTry)
{
    enum { kFew = 1, kMany = 200 };
    struct UnitSignals* signals = SignalsOf(gDataSpace);
    int needed = isFirstTry ? kFew : kMany, idle = 0;
    if (IsBeingStopped() && !signals->endsSince)
        signals->endsSince = MilliSecs() | 1;
    for (int tries = 0; idle < needed && tries < 2 * kMany; tries++)
        if (AreOthersBusy(signals)) {
            if (signals->endsSince)
                return 0;  /* last steps may take long, and need the processor */
            needed = kMany;
            idle = 0;
        } else {
            idle++;
        }
    if (idle < needed)
        return 0;
    DisposeQueueWaits(signals, gDataSpace->clumpCount);  /* a clump left behind may be in the list of a queue */
    if (needed == kFew)
        return 1;
    EndWaitsOfOthers(signals);
    return !AreOthersBusy(signals);  /* one may have been woken meanwhile; it ends at once */
}

/* The clump that ends the run looks again in a millisecond. If it needs a timer only for that, the timer goes with
   the run: otherwise what a unit keeps would depend on how busy the machine was. */
static __attribute__((noinline)) ResumePoint WaitForBusyClumps(ResumePoint (*endRun)(struct QElement*))
{
    const struct UnitSignal* timer = OwnClumpState()->timer;
    if (!timer || !timer->clump)
        SignalsOf(gDataSpace)->needsTimerOnlyToEnd = 1;
    return WaitFor(0, 1, endRun);
}
static inline void LeaveTimerOfEnd(struct UnitSignals* signals)
{
    struct UnitSignal* timer = signals->needsTimerOnlyToEnd ? OwnClumpState()->timer : 0;
    if (timer)
        timer->clump = 0;
}

/* Runs when the unit has been loaded; clones begin without signals. The engine refuses the unit if its data end before
   its signals. The loop is written out because an emulator translates new code branch by branch, which takes longer than
   running it. */
static inline void ClearSignals(struct UnitSignals* signals, unsigned clumpCount)
{
    typedef unsigned __attribute__((may_alias)) Word;
    const unsigned size = sizeof *signals + (clumpCount + 1) * sizeof signals->clumps[0];
#pragma GCC unroll 32
    for (unsigned i = 0; i < size / sizeof(Word); i++)
        ((Word*)signals)[i] = 0;
}
static inline void DisposeSignals(struct UnitSignal* signal, enum SignalKind kind)
{
    while (signal) {
        struct UnitSignal* next = signal->next;
        if (kind == kBeatSignal)
            EndOccurrence(signal);
        DeallocOccurHdlr(signal->waiter);
        DeallocOccur(signal->occurrence);
        DSDisposePtr(signal);
        signal = next;
    }
}

/* BeginSignals and EndSignals run at the begin and end of each run of the unit, which keeps what its last run
   needed. A clump left behind by its run is no longer woken. */
static inline void BeginSignals(struct UnitSignals* signals)
{
    if (IsSubroutine())
        return;  /* its only clump ends the run, and leaves nothing behind */
    for (int kind = 0; kind < kTimerSignal; kind++)
        signals->unused[kind] = signals->all[kind];
    signals->ending = 0;
    signals->endsSince = 0;
    signals->needsTimerOnlyToEnd = 0;
    for (unsigned* calls = CallsOf(0); calls < (unsigned*)signals; calls++)
        *calls = 0;
    for (unsigned i = 0; i <= gDataSpace->clumpCount; i++) {
        signals->clumps[i].next = 0;
        signals->clumps[i].knowsOfStop = signals->clumps[i].refused = 0;
        ForgetResults(&signals->clumps[i], i < gDataSpace->clumpCount ? &gDataSpace->clumps[i] : &gDataSpace->entry.callee);
    }
}
static __attribute__((noinline, unused)) void EndSignals(struct UnitSignals* signals)
{
    for (struct UnitSignal **link = &signals->all[kTimerSignal], *timer; (timer = *link);) {
        if (timer->clump) {
            CancelOnOccur(timer->waiter);
            timer->clump = 0;
            link = &timer->next;
            continue;
        }
        *link = timer->next;
        *(struct UnitSignal**)timer->name = timer->next = 0;
        DisposeSignals(timer, kTimerSignal);
    }
    for (int kind = 0; kind < kTimerSignal; kind++) {
        struct UnitSignal** link = &signals->all[kind];
        for (; *link != signals->unused[kind]; link = &(*link)->next) {
            CancelOnOccur((*link)->waiter);
            (*link)->clump = 0;
        }
        *link = 0;
        DisposeSignals(signals->unused[kind], kind);
        signals->unused[kind] = signals->all[kind];
    }
}
static inline void EndAllSignals(struct UnitSignals* signals, unsigned clumpCount)
{
    DisposeQueueWaits(signals, clumpCount);
    for (int kind = 0; kind < kTimerSignal; kind++)
        signals->unused[kind] = signals->all[kind];
    EndSignals(signals);
    DisposeSignals(signals->all[kTimerSignal], kTimerSignal);
    signals->all[kTimerSignal] = 0;
    DSDisposePtr(signals->callRecord);
    signals->callRecord = 0;
}
