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

void* RT_ROUTINE(17, 3)(unsigned size);
int RT_ROUTINE(17, 1)(void* pointer);
int RT_ROUTINE(34, 0)(struct QueueWait*, struct QElement*, unsigned key, int preview, int (*timedOut)(struct QueueWait*), void*, unsigned, unsigned);
int RT_ROUTINE(34, 1)(struct QueueWait*);
int RT_ROUTINE(34, 15)(struct QElement*, void* name, DSTM* types, int type, int create, unsigned char* isNew, unsigned* queue, int size, void*);
int RT_ROUTINE(34, 16)(struct QElement*, unsigned queue, int destroy, void* elements, DSTM* types, int type, void* name, void*);
int RT_ROUTINE(34, 17)(struct QElement*, unsigned queue, void* name, int* readers, int* writers, int* count, int* size, DSTM* types, int type,
                       void* elements, unsigned char wantsElements, void*);
int RT_ROUTINE(34, 18)(struct QElement*, unsigned queue, int place, void* datum, int milliseconds, struct QueueWait*);
int RT_ROUTINE(34, 21)(struct QElement*, unsigned queue, void* datum, int milliseconds, struct QueueWait*, int preview);
int RT_ROUTINE(34, 23)(struct QueueWait*);
int RT_ROUTINE(34, 24)(struct QueueWait*);

/* A queue for values of a type, such as TypeOf_word, with room for so many; -1: for any number. It goes when the run has ended. */
static inline unsigned NewQueue(int type, int room)
{
    unsigned char isNew;
    unsigned queue = 0;
    RT_ROUTINE(34, 15)(gElement, 0, gDataSpace->typeMap, type, 1, &isNew, &queue, room, 0);
    return queue;
}

/* What a clump waits with; each needs one of its own, for room in a queue or for an element. 0: no memory. */
#define QueueWasFull RT_ROUTINE(34, 24)
#define QueueWasEmpty RT_ROUTINE(34, 23)
static inline void DisposeQueueWait(struct QueueWait* wait)
{
    if (!wait)
        return;
    RT_ROUTINE(34, 1)(wait);
    RT_ROUTINE(17, 1)(wait);
}
static inline struct QueueWait* NewQueueWait(int (*timedOut)(struct QueueWait*))
{
    struct QueueWait* wait = RT_ROUTINE(17, 3)(sizeof *wait);
    if (!wait)
        return 0;
    RT_ROUTINE(34, 0)(wait, gElement, 0, 0, timedOut, 0, 0, 0);
    if (wait->waiter)
        return wait;
    DisposeQueueWait(wait);
    return 0;
}

/* "return Enqueue(queue, &word, -1, wait, Again, Sent);" goes on with Sent when the word is in the queue; the kept value then
   holds something else. When it had to wait for room it goes on with Again, which looks at IsStopped and calls Enqueue again.
   "return Dequeue(queue, &word, -1, wait, Taken);" goes on with Taken, which looks at IsStopped. Milliseconds: -1 waits for ever.
   If then HadNoMemory(wait), nothing has happened. */
static inline int HadNoMemory(const struct QueueWait* wait) { return wait->error == kNoMemory; }
static inline ResumePoint Enqueue(unsigned queue, void* datum, int milliseconds, struct QueueWait* wait, void* woken, void* done)
{
    if (RT_ROUTINE(1, 48)(RT_ROUTINE(15, 6), wait->waiter, kWhenClumpIsStopped))
        return woken;
    gElement->resumePoint = woken;
    wait->error = 0;
    const int answer = RT_ROUTINE(34, 18)(gElement, queue, kAtBack, datum, milliseconds, wait);
    return answer ? wait->error = answer, done : 0;  /* once it waits, it may go on elsewhere at any time */
}
static inline ResumePoint Dequeue(unsigned queue, void* datum, int milliseconds, struct QueueWait* wait, void* done)
{
    if (RT_ROUTINE(1, 48)(RT_ROUTINE(15, 6), wait->waiter, kWhenClumpIsStopped))
        return done;
    gElement->resumePoint = done;
    wait->error = 0;
    const int answer = RT_ROUTINE(34, 21)(gElement, queue, datum, milliseconds, wait, 0);
    return answer ? wait->error = answer, done : 0;
}
