/* What the code of a unit can use, beside the names that its own header gives to its data. The engine runs a clump
   from its start to its return; a clump that waits or computes for long gives way in between. */
#pragma once
#include "exec/CompiledCode.h"

struct DSHeader {
    ResumePoint (**procs)(struct DSHeader*, void*);
};

#define UNIT_AT(offset) ((char*)gDataSpace + (offset))

struct UnitClump {
    int place;
    ResumePoint (*run)(struct QElement*);
};

int RT_ROUTINE(1, 25)(void* clump, int executionClass, int enqueue, int observe, struct QElement* caller);
int RT_ROUTINE(1, 39)(struct DSHeader*, int element, const void* value, int, int);
void RT_ROUTINE(1, 38)(struct DSHeader*);
int RT_ROUTINE(1, 63)(const char* format, ...);

/* Writes a line for the person who started the engine: Print("%d left\n", count); */
#define Print RT_ROUTINE(1, 63)

static inline void ShowOutput(int element, const void* value) { RT_ROUTINE(1, 39)(gDataSpace, element, value, 0, 0); }
static inline void StartClump(int place) { RT_ROUTINE(1, 25)(UNIT_AT(place), -1, 1, 0, gElement); }

/* Somebody stops the unit: its clumps end as soon as they see it. */
#define IsStopped() (((volatile unsigned char*)gElement)[42] == 1)

/* -- How the engine gets into the unit, and out of it. A run takes the unit as a caller would, so that it can be stopped.
   Then the unit's own element runs, which the clumps get their thread from. */
struct KQEntryRec;
int RT_ROUTINE(1, 22)(struct QElement* caller, struct KQEntryRec*);  /* 0: the unit's element starts it, later */
struct QElement* RT_ROUTINE(1, 26)(struct KQEntryRec*);              /* the caller; 0 or 1: it doesn't go on here */
#define UNIT_ENTRY_REC ((struct KQEntryRec*)UNIT_AT(60))
#define UNIT_ELEMENT 76

static ResumePoint End(struct QElement* element)
{
    struct QElement* caller = RT_ROUTINE(1, 26)(UNIT_ENTRY_REC);
    return (unsigned)caller > 1 ? gDataSpace->procs[0](gDataSpace, caller) : 0;
}

/* The last clump of a run returns this; the others return 0. */
static inline ResumePoint RunIsDone(void)
{
    *(ResumePoint (**)(struct QElement*))UNIT_AT(UNIT_ELEMENT + 12) = End;
    StartClump(UNIT_ELEMENT);
    return 0;
}

#define UNIT_ENTRY(clumps)                                                        \
    ResumePoint Begin(struct QElement* element)                                   \
    {                                                                             \
        for (unsigned i = 0; i < sizeof clumps / sizeof clumps[0]; i++)           \
            *(ResumePoint (**)(struct QElement*))UNIT_AT(clumps[i].place + 12) = clumps[i].run; \
        gElement = (struct QElement*)UNIT_AT(UNIT_ELEMENT);                       \
        StartClump(clumps[0].place);                                              \
        return 0;                                                                 \
    }                                                                             \
    ResumePoint Entry(struct QElement* element)                                   \
    {                                                                             \
        return RT_ROUTINE(1, 22)(element, UNIT_ENTRY_REC) ? Begin(element) : 0;   \
    }                                                                             \
    void InitCodePtrs(struct DSHeader* dataSpace)                                 \
    {                                                                             \
        RT_ROUTINE(1, 38)(dataSpace);                                             \
        dataSpace->procs[16] = (ResumePoint (*)(struct DSHeader*, void*))Entry;   \
    }
