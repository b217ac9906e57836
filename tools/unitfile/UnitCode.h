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

/* The last clump of a run returns this; the others return 0. */
static inline ResumePoint RunIsDone(void) { return gDataSpace->procs[0](gDataSpace, UNIT_AT(148)); }

/* How the engine gets into the unit. */
#define UNIT_ENTRY(clumps)                                                        \
    ResumePoint Entry(struct QElement* element)                                   \
    {                                                                             \
        for (unsigned i = 0; i < sizeof clumps / sizeof clumps[0]; i++)           \
            *(ResumePoint (**)(struct QElement*))UNIT_AT(clumps[i].place + 12) = clumps[i].run; \
        StartClump(clumps[0].place);                                              \
        return 0;                                                                 \
    }                                                                             \
    void InitCodePtrs(struct DSHeader* dataSpace)                                 \
    {                                                                             \
        RT_ROUTINE(1, 38)(dataSpace);                                             \
        dataSpace->procs[16] = (ResumePoint (*)(struct DSHeader*, void*))Entry;   \
    }
