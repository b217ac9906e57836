/* The queue element of a clump: what the scheduler and compiled code know about the clump. An element is in one
   list at most, or it is the running element of one context. Program code in C includes this file, too. */
#pragma once
#include <stdint.h>

struct DSHeader;
struct EContext;

enum QElementState {
    kQEIdle = 0,            /* the clump is idle, or has finished */
    kQEBusy = 1,            /* elements below kQEFirstClump: the run, or work that it waits for, is in progress */
    kQESuspended = 2,       /* in states 2 to 4, a reset queues the element again */
    kQESuspendedForPanel = 3,
    kQESuspendedForNotice = 4,
    kQEEndsWithCall = 5,    /* a subroutine that it has called stopped at an error; suspended when that returns */
    kQESubroutineBusy = 6,  /* the subroutine that it calls is busy; it tries again after a millisecond */
    kQEStartedByGo = 8,
    kQERequeued = 10,
};

enum QEIndex { kQEGo = 1, kQEInvariant = 2, kQECallee = 3, kQEFirstClump = 4 };

enum ElementDue { kNotDue, kDueToRun, kDueForTurn /* it waits for its turn with a unit */ };

struct QElement {
    struct QElement* link;              /* next element in its list; protected by the list's lock, like queuedLevel */
    void* paramTable;                   /* a KQParamTable: of a call for a caller outside compiled code, or of a top-level run */
    struct DSHeader* dataSpace;
    void* resumePoint;                  /* null: nothing to run */
    uint32_t codeWord;                  /* for compiled code only */
    struct DSHeader* waitedDataSpace;   /* the busy subroutine that it waits for */
    void* savedResumePoint;             /* its resume point before that wait */
    struct EContext* runner;           /* the context that runs it, or ran it last */
    struct EContext* waitingRunner;    /* while it waits for a unit: the context whose system it returns to */
    int32_t shortCount;                 /* number of missing inputs; at 1 the next input makes it ready, and the count stays 1. Atomic */
    uint8_t queuedLevel;                /* 0 while it is in no list */
    uint8_t state;                      /* QElementState; atomic, and other threads may only change it with dsRights held */
    uint8_t isBeingStopped;             /* 1: the clump has to end as soon as it notices this; accessed like state */
    uint8_t isClone;                    /* only in the go element: the unit is a clone that is reserved for a run */
    uint32_t stage;                     /* RunStage: what KQNormalCRoutine does next for it */
    uint32_t index;                     /* its number in the data space */
    uint32_t codeWords[2];              /* for compiled code only; the first one may be its highlight state */
    uint8_t lowestOnce;                 /* its next yield puts it on level 0 */
    uint8_t waitKind;                   /* WaitKind of a caller that waits for a unit; 0: the callee's clump runs the unit for it */
    uint8_t isDue;                      /* ElementDue: not 0 while it is queued, so that it never looks idle in between */
    uint8_t timesDue;                   /* counts how often it was queued or went on, for whoever looks at several members */
};

#ifdef __cplusplus
static_assert(sizeof(QElement) == 64);
#else
_Static_assert(sizeof(struct QElement) == 64, "compiled code knows its layout");
#endif
