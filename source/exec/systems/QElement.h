/* The queue element of a clump: what the scheduler and compiled code know about it. Program code in C includes
   this too. An element is on one list at most, or the running element of one context. */
#pragma once
#include <stdint.h>

struct DSHeader;
struct EContext;

enum QElementState {
    kQEIdle = 0,            /* or finished */
    kQEBusy = 1,            /* of a unit's own clumps: the run, or what it has asked others for, goes on */
    kQESuspended = 2,       /* 2 to 4: a reset puts it back on a queue */
    kQESuspendedForPanel = 3,
    kQESuspendedForNotice = 4,
    kQEEndsWithCall = 5,    /* a subroutine that it has called met an error: it is suspended when that returns */
    kQESubroutineBusy = 6,  /* it tries again after a millisecond */
    kQEStartedByGo = 8,
    kQERequeued = 10,
};

enum QEIndex { kQEGo = 1, kQEInvariant = 2, kQECallee = 3, kQEFirstClump = 4 };

struct QElement {
    struct QElement* link;              /* the next on its list; under the list's lock, as is queuedLevel */
    void* paramTable;                   /* of the call that it makes for a caller from outside, or of a top-level run */
    struct DSHeader* dataSpace;
    void* resumePoint;                  /* null: there is nothing to run */
    uint32_t codeWord;                  /* compiled code's own */
    struct DSHeader* waitedDataSpace;   /* the busy subroutine it waits for */
    void* savedResumePoint;             /* where it stood when that wait began */
    struct EContext* runner;           /* that runs it or ran it last */
    struct EContext* waitingRunner;    /* on a unit's wait queue: whose system takes it back */
    int32_t shortCount;                 /* inputs still missing; 1 fires as it is. Atomic */
    uint8_t queuedLevel;                /* 0 while it is on no list */
    uint8_t state;                      /* QElementState; atomic, and changed by others under dsRights only */
    uint8_t isBeingStopped;             /* 1: it ends as soon as it sees that; as state */
    uint8_t isClone;                    /* of a unit's first clump, while its clone is reserved for a run */
    uint32_t stage;                     /* what the C routine of a unit does next */
    uint32_t index;                     /* its own number in the data space */
    uint32_t codeWords[2];              /* compiled code's own; the first can be its highlight state */
    uint8_t lowestOnce;                 /* the next yield puts it on level 0 */
    uint8_t waitKind;                   /* WaitKind: of a caller on a wait queue; 0: the callee's clump runs for it */
    uint8_t reserved[2];
};

#ifdef __cplusplus
static_assert(sizeof(QElement) == 64);
#else
_Static_assert(sizeof(struct QElement) == 64, "compiled code knows its layout");
#endif
