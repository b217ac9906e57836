#include "plant.h"

static ResumePoint TakeFlow(struct QElement* element)
{
    Set_flow(Flow_flow);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    if (Get_stays())
        return Main;
    struct ClassValue* given = Get_pump();
    UDClassInstCopy(&given, &own);
    return Call_Flow(&own, 2, TakeFlow);
}
