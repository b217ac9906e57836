/* Clumps that yield, schedule each other and count. ClumpSpace.h lays out their data space. */
#include "exec/CompiledCode.h"
#include "exec/dataspace/DSHeader.h"

struct Data { volatile int steps, ended, last, turns; unsigned handler; volatile int order[8]; };
#define DATA ((struct Data*)gDataSpace->variableStore)

int RT_ROUTINE(98, 0)(struct QElement*, int, int, int, struct QElement*);
#define CondSchedClmp RT_ROUTINE(98, 0)

/* Yields twice before it ends. */
ResumePoint ThreeSteps(struct QElement* element)
{
    if (++DATA->steps < 3)
        return ThreeSteps;
    DATA->ended = 1;
    return 0;
}

/* Goes round for ever, and yields at the end of each time slice. */
ResumePoint Endless(struct QElement* element)
{
    DATA->turns++;
    while (*gSliceCounter)
        DATA->steps++;
    return Endless;
}

/* Writes down its own number. */
ResumePoint Note(struct QElement* element)
{
    DATA->order[DATA->steps++] = element->index - 4;
    return 0;
}

/* Provides the inputs of the second and the third clump, which write down their numbers after this one. */
ResumePoint ScheduleTwo(struct QElement* element)
{
    CondSchedClmp(element + 1, -1, 1, 0, element);
    CondSchedClmp(element + 2, -1, 1, 0, element);
    return Note(element);
}

/* Waits for an occurrence. When it is set, the engine queues the clump again. */
int RT_ROUTINE(98, 1)(unsigned, int, int, struct QElement*);
ResumePoint WaitForOccurrence(struct QElement* element)
{
    element->resumePoint = Note;
    RT_ROUTINE(98, 1)(DATA->handler, 0, -1, element);
    return 0;
}

/* Two clumps make each other ready in turn until all steps are done. */
ResumePoint Chain(struct QElement* element)
{
    int step = ++DATA->steps;
    if (step >= DATA->last)
        DATA->ended = 1;
    else
        CondSchedClmp(element->index == 4 ? element + 1 : element - 1, -1, 1, 1, element);
    return 0;
}

/* Makes the next clump ready, and then waits inside the engine until that clump has run. */
void RT_ROUTINE(98, 2)(volatile int*);
ResumePoint WaitForNext(struct QElement* element)
{
    CondSchedClmp(element + 1, -1, 1, 0, element);
    RT_ROUTINE(98, 2)(&DATA->steps);
    DATA->ended = 1;
    return 0;
}

/* Makes the next clump ready, and calls a subroutine that waits for the main thread before it returns. */
void RT_ROUTINE(98, 3)(struct QElement*);
ResumePoint WaitInSubroutine(struct QElement* element)
{
    CondSchedClmp(element + 1, -1, 1, 0, element);
    RT_ROUTINE(98, 3)(element);
    return 0;
}

void RT_ROUTINE(98, 4)(struct QElement*);
ResumePoint CallOutsideTwice(struct QElement* element)
{
    RT_ROUTINE(98, 4)(element);
    DATA->ended = 1;
    return 0;
}

/* Breaks the calling convention: doesn't restore the registers that a callee has to save. */
ResumePoint Spoil(struct QElement* element)
{
    __asm__ volatile("li 30, -1\n\tli 31, -1");
    return Note(element);
}
