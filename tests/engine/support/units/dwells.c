/*
 * Outputs after a wait how many runs have come this far.
 */
#include "dwells.h"

static ResumePoint End(struct QElement* element)
{
    Set_callers(++count);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return WaitFor(0, 20, End); }
