/* Queues, by which clumps pass values of any type to each other. Include this file before the unit's own
   header. */
#pragma once
#include "unitfile/UnitCode.h"

/* A clump's wait for a queue, and how it ended. The engine uses the members up to "sequence". */
struct QueueWait {
    int state;
    unsigned occurrence, waiter;
    struct QElement* clump;
    int unsatisfied, invalidated;
    void* keys;
    unsigned key;
    void* destination;
    int preview, mustSuspend;
    void* lock;
    unsigned sequence;
    int error;  /* error of the last call */
    unsigned missed;  /* the queue that was missing last, with all bits inverted */
    int isTold;  /* whether Enqueue only let the clump learn that it has been stopped */
    int (*timedOut)(void*);  /* what the engine calls when nothing has come or gone: QueueWasFull or QueueWasEmpty */
    /* When a clump that had been stopped first waited, and when it found no room in the last queue; 0 while it isn't stopped. The second one is also 0
       when it has found some since. */
    unsigned waitsSince, fullSince;
    struct QueueCall {       /* the last call, which goes on by itself behind a wait */
        unsigned queue;
        int type, size;
        void* datum;
        int milliseconds;
        unsigned since;  /* when Enqueue had this time left, or when a stopped clump's Dequeue first found nothing; 0 if neither */
        void *woken, *done;
        const char* name;
    } call;
    const void* types;       /* the unit's type map */
    void* copies[];          /* one for each of HandlesOfTypes: see CopyFixedArrays */
};
static inline void DisposeQueueWait(struct QueueWait* wait)
{
    int count;
    const struct HandleOfType* row = HandlesOfTypes(&count);
    if (!wait)
        return;
    for (void** copy = wait->copies; count--; copy++)
        DeflateDataDSTM(wait->types, row++->handleType, copy, copy + 1);
    UninitRelaunchData(wait);
    DSDisposePtr(wait);
}

enum { kGoesOn = 1170, kAtBack = 2 };

/* Returns a new queue for values of a type, such as TypeOf_word. room is the greatest number of values, or -1
   for no limit. The queue exists until DisposeQueue, or until the program ends. So a unit that creates a
   queue in each call must dispose it. */
static inline unsigned NewQueue(int type, int room)
{
    unsigned char isNew;
    unsigned queue = 0;
    QueueObtain(gElement, 0, gDataSpace->typeMap, type, 1, &isNew, &queue, room, 0);
    return queue;
}
void UseNoRoom(void) __attribute__((error("a queue needs room for one value or more; -1 is for any number")));
#define NewQueue(type, room) (__builtin_constant_p(room) && !(room) ? UseNoRoom() : (void)0, NewQueue(type, room))

static inline void DisposeQueue(unsigned queue) { QueueRelease1(gElement, queue, 1, 0, 0, -1, 0, 0); }

/* A clump waits for queues with records of its own, if it passes 0 to Enqueue and Dequeue. NewQueueWait returns
   another record, or 0 if there is no memory: NewQueueWait(QueueWasFull) for Enqueue and
   NewQueueWait(QueueWasEmpty) for Dequeue. Either also serves for the other. No other clump may use it. */
#define QueueWasFull QueueTimeoutWrite
#define QueueWasEmpty QueueTimeoutRead
static inline struct QueueWait* NewQueueWait(int (*timedOut)(void*))
{
    int handles;
    HandlesOfTypes(&handles);
    struct QueueWait* wait = DSNewPClr(sizeof *wait + handles * sizeof(void*));
    if (!wait)
        return 0;
    wait->types = gDataSpace->typeMap;
    InitRelaunchData(wait, gElement, 0, 0, timedOut, 0, 0, 0);
    wait->timedOut = timedOut;
    if (wait->waiter)
        return wait;
    DisposeQueueWait(wait);
    return 0;
}
static inline void DisposeOwnQueueWaits(struct ClumpState* state)
{
    for (int isFull = 0; isFull < 2; isFull++) {
        DisposeQueueWait(state->queueWaits[isFull]);
        state->queueWaits[isFull] = 0;
    }
    state->lastQueueWait = 0;
}
static __attribute__((noinline)) struct QueueWait* OwnQueueWait(int isFull)
{
    struct ClumpState* state = OwnClumpState();
    KeepUntilDisposed();
    SignalsOf(gDataSpace)->disposeQueueWaits = DisposeOwnQueueWaits;
    struct QueueWait** own = &state->queueWaits[isFull];
    *own = *own ? *own : NewQueueWait(isFull ? QueueWasFull : QueueWasEmpty);
    return state->lastQueueWait = *own;
}

/* Arrays of a fixed size always have their elements, so the queue gets copies of them. The wait owns these until there is room, and not this
   call: a clump that waits may already run on another thread. Returns 0 or an error code. */
static inline int CopyFixedArrays(struct QueueWait* wait, int type, const char* datum, char* given)
{
    int count, error = 0;
    const struct HandleOfType* row = HandlesOfTypes(&count);
    for (void** copy = wait->copies; type != kHasNoHandles && count--; row++, copy++) {
        void* const* own = (void* const*)(datum + row->place);
        if (row->type != type)
            continue;
        if (*own && (row->isFixed || IsFixedArray(*own))) {
            error |= CopyValueAs(row->handleType, own, copy, sizeof *copy);
            *(void**)(given + row->place) = *copy;
        } else if (*copy) {
            FreeValue(row->handleType, copy, sizeof *copy);
        }
    }
    return error;
}
/* The queue has taken over the given value, and left an older one there. Its arrays are memory for the next copies. */
static inline void TakeOlderValue(struct QueueWait* wait, int type, char* datum, char* given)
{
    int count;
    const struct HandleOfType* row = HandlesOfTypes(&count);
    for (void** copy = wait->copies; type != kHasNoHandles && count--; row++, copy++) {
        void** older = (void**)(given + row->place);
        if (row->type != type)
            continue;
        if (*copy) {
            *copy = *older;
            continue;
        }
        FreeValue(row->handleType, older, sizeof *older);
        *(void**)(datum + row->place) = 0;
    }
}

/* "return Enqueue(queue, &word, kForEver, 0, 0, Sent);" continues with Sent when the value is in the queue, also behind a wait for room. The queue has
   then taken over texts and arrays, which become null in the kept value; numbers and arrays of a fixed size are unchanged. A stopped clump still waits
   for room, but for 0.8 s at most, or for 10 s once it has called IsStopped: the clump that takes the values may have ended.
   "return Enqueue(queue, &word, kForEver, 0, Again, Sent);" continues with Again in place of Sent when the time is up, and before each value if the clump
   has been stopped since it last called IsStopped. Again either gives up the value, or calls Enqueue again with the same one.
   "return Dequeue(queue, &word, kForEver, 0, Taken);" continues with Taken. A stopped clump still waits for the last values of others, until none has
   come for half a second, and for 10 s in all.
   Both use the value's address until they continue. So pass no element of an array that another clump resizes meanwhile.
   In all these functions QueueTimeIsUp(0) tells whether nothing has come or gone, and the value is unchanged: the time limit passed, the clump was
   stopped, or there is no such queue. The console names a queue that is missing when it is called. HadNoMemory(0) tells whether memory was exhausted. */
static inline const struct QueueWait* UsedQueueWait(const struct QueueWait* wait) { return wait ? wait : OwnClumpState()->lastQueueWait; }
static inline int QueueTimeIsUp(const struct QueueWait* wait)
{
    wait = UsedQueueWait(wait);
    return !wait || wait->unsatisfied || (wait->error && wait->error != kGoesOn);
}
static inline int HadNoMemory(const struct QueueWait* wait)
{
    wait = UsedQueueWait(wait);
    return !wait || wait->error == kNoMemory;
}

/* Begins a call that may wait, and returns its time limit for the engine. */
static inline int BeginQueueCall(struct QueueWait* wait, int (*timedOut)(void*), int milliseconds, ResumePoint (*hasWaited)(struct QElement*))
{
    gElement->codeWord = (unsigned)wait;
    if (wait->timedOut != timedOut)  /* otherwise the engine would look for it in the wrong list, and the wait would never end */
        BindOccurHdlr(wait->waiter, wait->occurrence, wait->timedOut = timedOut, wait);
    const int isStopped = RTSetCleanupProc(FireOccurHdlr, (void*)wait->waiter, kWhenClumpIsStopped);
    LetClumpWait(hasWaited);
    wait->error = 0;
    if (!isStopped)
        wait->waitsSince = wait->fullSince = 0;
    return isStopped ? 0 : LimitForEngine(milliseconds);
}
/* Ends a call that didn't have to wait. Programs may call again and again, so each missing queue is reported once. */
static __attribute__((noinline)) void EndQueueCall(struct QueueWait* wait, unsigned queue, int answer, const char* call, const char* name)
{
    OwnClumpState()->next = 0;
    wait->error = answer;
    if (answer == kGoesOn || answer == kNoMemory || wait->missed == ~queue)
        return;
    wait->missed = ~queue;
    Print("%s did nothing: the queue \"%s\" was never made, or is gone", call, name);
}

/* Returns for how many milliseconds something has lasted. If since is 0, it begins now. */
static __attribute__((noinline)) int TimeSince(unsigned* since)
{
    const unsigned now = MilliSecs() | 1;
    return now - (*since = *since ? *since : now);
}
/* The clump that takes the values may have ended before a stopped one has sent its last. Returns whether that one gives up. */
static __attribute__((noinline)) int FindsNoRoom(struct QueueWait* wait)
{
    enum { kSoon = 800, kLimit = 10000, kLimitOfAll = 60000 };  /* it may send to several queues */
    const struct QueueCall* call = &wait->call;
    const int passed = TimeSince(&wait->fullSince), all = TimeSince(&wait->waitsSince);
    if (passed >= kSoon && wait->missed != ~call->queue) {
        wait->missed = ~call->queue;
        Print("Enqueue finds no room in the queue \"%s\": the clump that takes its values must end last", call->name);
    }
    const int goesOnByItself = call->woken == call->done;
    const int isOver = goesOnByItself && !LimitForEngine(call->milliseconds);
    return isOver || all >= kLimitOfAll || passed >= LimitThoughStopped(kForEver, goesOnByItself ? kSoon : kLimit);
}

static ResumePoint EnqueueAgain(struct QElement* element);
/* Continues a clump that has waited for room. */
static ResumePoint HasWaitedForRoom(struct QElement* element)
{
    enum { kIsFull = 115 };
    struct QueueWait* wait = (struct QueueWait*)gElement->codeWord;
    const struct QueueCall* call = &wait->call;
    if (!wait->unsatisfied)
        return EnqueueAgain(gElement);
    if (!IsBeingStopped())
        return call->woken;
    if (FindsNoRoom(wait)) {
        wait->unsatisfied = 0;
        wait->error = kIsFull;
        return call->done;
    }
    return call->woken == call->done ? GoOnThoughStopped(1, EnqueueAgain) : call->woken;
}

static inline MUST_BE_RETURNED ResumePoint EnqueueValue(unsigned queue, int type, void* datum, int size, int milliseconds, struct QueueWait* wait,
                                                        void* woken, void* done, const char* name)
{
    char given[size];
    if (!wait && !(wait = OwnQueueWait(1)))
        return done;
    woken = woken ? woken : done;
    wait->isTold = !wait->isTold && IsBeingStopped() && !OwnClumpState()->knowsOfStop && woken != done;
    if (wait->isTold) {
        wait->error = wait->unsatisfied = 0;
        return woken;
    }
    if (queue != wait->call.queue)
        wait->fullSince = 0;
    memcpy(given, datum, size);
    const int error = CopyFixedArrays(wait, type, datum, given);
    wait->call = (struct QueueCall){queue, type, size, datum, milliseconds, milliseconds > 0 ? MilliSecs() : 0, woken, done, name};
    const int limit = BeginQueueCall(wait, QueueWasFull, milliseconds, HasWaitedForRoom);
    const int answer = error ? error : QueueEnqueue(gElement, queue, kAtBack, given, limit, wait);
    if (!answer)
        return 0;  /* the clump may already run on another thread */
    if (answer == kGoesOn && !wait->unsatisfied) {
        wait->fullSince = 0;
        TakeOlderValue(wait, type, datum, given);
    }
    EndQueueCall(wait, queue, answer, "Enqueue", name);
    return done;
}
static ResumePoint EnqueueAgain(struct QElement* element)
{
    struct QueueWait* wait = (struct QueueWait*)gElement->codeWord;
    const struct QueueCall* call = &wait->call;
    const int left = call->milliseconds > 0 ? call->milliseconds - (int)(MilliSecs() - call->since) : call->milliseconds;
    return EnqueueValue(call->queue, call->type, call->datum, call->size, left, wait, call->woken, call->done, call->name);
}
#define Enqueue(queue, datum, milliseconds, wait, woken, done) \
    (CHECK_KEPT(datum), EnqueueValue(queue, TYPE_WITH_HANDLES(*(datum)), datum, sizeof *(datum), TIME_LIMIT(milliseconds), wait, woken, done, #queue))

static ResumePoint DequeueAgain(struct QElement* element);
/* Continues a clump that has waited for a value. Others may still send their last ones to a clump that has been stopped. */
static ResumePoint HasWaitedForValue(struct QElement* element)
{
    enum { kLongestPause = 500, kLimit = 10000 };  /* others that never ask IsStopped may send for ever */
    struct QueueWait* wait = (struct QueueWait*)gElement->codeWord;
    struct QueueCall* call = &wait->call;
    if (!wait->unsatisfied || wait->invalidated || !IsBeingStopped())
        return call->done;
    const unsigned passed = TimeSince(&call->since);
    const int goesOn = TimeSince(&wait->waitsSince) < kLimit && passed < kLongestPause && passed < (unsigned)LimitForEngine(call->milliseconds);
    return goesOn ? GoOnThoughStopped(1, DequeueAgain) : call->done;
}
static ResumePoint DequeueAgain(struct QElement* element)
{
    struct QueueWait* wait = (struct QueueWait*)gElement->codeWord;
    const struct QueueCall* call = &wait->call;
    const int answer = QueueDequeue(gElement, call->queue, call->datum, BeginQueueCall(wait, QueueWasEmpty, call->milliseconds, HasWaitedForValue), wait, 0);
    if (!answer)
        return 0;
    EndQueueCall(wait, call->queue, answer, "Dequeue", call->name);
    return call->done;
}
static inline MUST_BE_RETURNED ResumePoint DequeueValue(unsigned queue, void* datum, int milliseconds, struct QueueWait* wait, void* done, const char* name)
{
    if (!wait && !(wait = OwnQueueWait(0)))
        return done;
    wait->call = (struct QueueCall){.queue = queue, .datum = datum, .milliseconds = milliseconds, .done = done, .name = name};
    gElement->codeWord = (unsigned)wait;
    return DequeueAgain(gElement);
}
#define Dequeue(queue, datum, milliseconds, wait, done) (CHECK_KEPT(datum), DequeueValue(queue, datum, TIME_LIMIT(milliseconds), wait, done, #queue))
