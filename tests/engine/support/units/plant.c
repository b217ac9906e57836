#include "plant.h"

int RT_ROUTINE(1, 216)(struct ClassValue** from, struct ClassValue** to);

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
    RT_ROUTINE(1, 216)(&given, &own);
    return Call_Flow(&own, 2, TakeFlow);
}
