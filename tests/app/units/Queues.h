/* How a clump waits for a queue: its record, and what it does when the wait is over. */
#pragma once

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
    unsigned sequence, own[2];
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

static inline struct QueueWait* NewQueueWait(int (*timedOut)(struct QueueWait*))
{
    struct QueueWait* wait = RT_ROUTINE(17, 3)(sizeof *wait);
    RT_ROUTINE(34, 0)(wait, gElement, 0, 0, timedOut, 0, 0, 0);
    return wait;
}
static inline void DisposeQueueWait(struct QueueWait* wait)
{
    RT_ROUTINE(34, 1)(wait);
    RT_ROUTINE(17, 1)(wait);
}

/* Both return where the clump goes on at once; 0: later, at woken. That looks at IsStopped. */
static inline ResumePoint Enqueue(unsigned queue, void* datum, int milliseconds, struct QueueWait* wait, void* woken, void* done)
{
    if (RT_ROUTINE(1, 48)(RT_ROUTINE(15, 6), wait->waiter, kWhenClumpIsStopped))
        return woken;
    gElement->resumePoint = woken;
    return RT_ROUTINE(34, 18)(gElement, queue, kAtBack, datum, milliseconds, wait) ? done : 0;
}
static inline ResumePoint Dequeue(unsigned queue, void* datum, int milliseconds, struct QueueWait* wait, void* done)
{
    if (RT_ROUTINE(1, 48)(RT_ROUTINE(15, 6), wait->waiter, kWhenClumpIsStopped))
        return done;
    gElement->resumePoint = done;
    return RT_ROUTINE(34, 21)(gElement, queue, datum, milliseconds, wait, 0) ? done : 0;
}
