/* Clumps that yield, schedule each other and count. ClumpSpace.h lays out their data space. */
#include "exec/CompiledCode.h"
#include "exec/dataspace/DSHeader.h"

struct Data { volatile int steps, ended; volatile int order[8]; };
#define DATA ((struct Data*)(gDataSpace->clumps + gDataSpace->clumpCount))

int RT_ROUTINE(98, 0)(struct QElement*, int, int, int, struct QElement*);
#define CondSchedClmp RT_ROUTINE(98, 0)

/* Asks twice to be resumed. */
ResumePoint ThreeSteps(struct QElement* element)
{
    if (++DATA->steps < 3)
        return ThreeSteps;
    DATA->ended = 1;
    return 0;
}

/* Goes round until its time slice is over, for ever. */
ResumePoint Endless(struct QElement* element)
{
    while (*gSliceCounter)
        DATA->steps++;
    return Endless;
}

/* Notes its number. */
ResumePoint Note(struct QElement* element)
{
    DATA->order[DATA->steps++] = element->index - 4;
    return 0;
}

/* Brings the inputs of the second and the third clump, which note it, and comes before them. */
ResumePoint ScheduleTwo(struct QElement* element)
{
    CondSchedClmp(element + 1, -1, 1, 0, element);
    CondSchedClmp(element + 2, -1, 1, 0, element);
    return Note(element);
}
