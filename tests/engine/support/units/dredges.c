/*
 * Passes its hours to another unit, and outputs the flow that this returns.
 */
#include "dredges.h"

static ResumePoint End(struct QElement* element)
{
    Set_flow(Ask_flow);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Ask(Get_hours(), End); }
