/*
 * Passes a copy of its pump to another unit, so that the input's own object isn't handed on.
 */
#include "dryplant.h"

static ResumePoint TakeFlow(struct QElement* element)
{
    Set_flow(Flow_flow);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element)
{
    struct ClassValue* given = Get_pump();
    UDClassInstCopy(&given, &own);
    return Call_Flow(&own, TakeFlow);
}
