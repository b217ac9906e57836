/* Queues, by which clumps pass values of any type to each other. The code includes this before its unit's own header. */
#pragma once
#include "unitfile/UnitCode.h"

/* How a clump waits for a queue, and how the wait ended. */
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
    int error;  /* of the last call; ours, as the word behind it */
    unsigned own;
};
enum { kGoesOn = 1170, kAtBack = 2 };

/* A queue for values of a type, such as TypeOf_word, with room for so many; -1: for any number. It goes when the program has ended, or with
   DisposeQueue: a unit that others call makes one in each call. */
static inline unsigned NewQueue(int type, int room)
{
    unsigned char isNew;
    unsigned queue = 0;
    QueueObtain(gElement, 0, gDataSpace->typeMap, type, 1, &isNew, &queue, room, 0);
    return queue;
}

static inline void DisposeQueue(unsigned queue) { QueueRelease1(gElement, queue, 1, 0, 0, -1, 0, 0); }

/* What a clump waits with; each needs one of its own, for room in a queue or for an element. 0: no memory. */
#define QueueWasFull QueueTimeoutWrite
#define QueueWasEmpty QueueTimeoutRead
static inline void DisposeQueueWait(struct QueueWait* wait)
{
    if (!wait)
        return;
    UninitRelaunchData(wait);
    DSDisposePtr(wait);
}
static inline struct QueueWait* NewQueueWait(int (*timedOut)(void*))
{
    struct QueueWait* wait = DSNewPClr(sizeof *wait);
    if (!wait)
        return 0;
    InitRelaunchData(wait, gElement, 0, 0, timedOut, 0, 0, 0);
    if (wait->waiter)
        return wait;
    DisposeQueueWait(wait);
    return 0;
}

/* What the queue has taken over of a kept value is null there; its numbers stay. */
static inline void KeepNumbers(char* datum, const char* before, int size)
{
    int count;
    const struct KeptValue* kept = KeptValues(&count);
    while (count && (datum < UNIT_AT(kept->place) || datum + size > UNIT_AT(kept->place) + kept->size))
        kept++, count--;
    if (!count || (size < kept->size && HoldsKeptHandles(datum, size)))
        return;
    if (size == kept->size)
        FreeValue(kept->type, datum, size);  /* an older value of the queue's */
    memcpy(datum, before, size);
    ForgetKeptHandles(datum, size);
}

/* "return Enqueue(queue, &word, kForEver, wait, Again, Sent);" goes on with Sent when the word is in the queue, which has taken over the text:
   the kept value is null then. Numbers stay. When it had to wait for room it goes on with Again, which looks at IsStopped and calls Enqueue again.
   "return Dequeue(queue, &word, kForEver, wait, Taken);" goes on with Taken, which looks at IsStopped.
   If then QueueTimeIsUp(wait), nothing came in that time, or until the queue ended: the value is still the old one. If
   HadNoMemory(wait), nothing has happened. */
static inline int QueueTimeIsUp(const struct QueueWait* wait) { return wait->unsatisfied; }
static inline int HadNoMemory(const struct QueueWait* wait) { return wait->error == kNoMemory; }
static inline MUST_BE_RETURNED ResumePoint EnqueueValue(unsigned queue, void* datum, int size, int milliseconds, struct QueueWait* wait, void* woken, void* done)
{
    char before[size];
    if (RTSetCleanupProc(FireOccurHdlr, (void*)wait->waiter, kWhenClumpIsStopped))
        return woken;
    LetClumpWait(woken);
    wait->error = 0;
    memcpy(before, datum, size);
    const int answer = QueueEnqueue(gElement, queue, kAtBack, datum, LimitForEngine(milliseconds), wait);
    if (!answer)
        return 0;  /* it may go on elsewhere already */
    if (answer == kGoesOn && !wait->unsatisfied)
        KeepNumbers(datum, before, size);
    OwnClumpState()->next = 0;
    wait->error = answer;
    return done;
}
#define Enqueue(queue, datum, milliseconds, wait, woken, done) EnqueueValue(queue, datum, sizeof *(datum), TIME_LIMIT(milliseconds), wait, woken, done)
static inline MUST_BE_RETURNED ResumePoint Dequeue(unsigned queue, void* datum, int milliseconds, struct QueueWait* wait, void* done)
{
    if (RTSetCleanupProc(FireOccurHdlr, (void*)wait->waiter, kWhenClumpIsStopped))
        return done;
    LetClumpWait(done);
    wait->error = 0;
    const int answer = QueueDequeue(gElement, queue, datum, LimitForEngine(milliseconds), wait, 0);
    if (!answer)
        return 0;
    OwnClumpState()->next = 0;
    wait->error = answer;
    return done;
}
#define Dequeue(queue, datum, milliseconds, wait, done) Dequeue(queue, datum, TIME_LIMIT(milliseconds), wait, done)
