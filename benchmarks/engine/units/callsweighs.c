#include "callsweighs.h"

/* Main enters here as well; left falls first, so 3 rounds pass 2, 1, 0. */
static ResumePoint Again(struct QElement* element)
{
    if (--left >= 0 && !IsStopped())
        return Call_Weigh(&scale, left, Again);
    Set_total(Weigh_total);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    left = Get_rounds();
    return Again(element);
}
