/*
 * Sets flow to -1, passes the pump on into own, and calls Flow with it. The result then takes the
 * place of the -1.
 */
#include "station.h"

int RT_ROUTINE(1, 216)(struct ClassValue** from, struct ClassValue** to);

static ResumePoint TakeFlow(struct QElement* element)
{
    Set_flow(Flow_flow);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    struct ClassValue* given = Get_pump();
    Set_flow(-1);
    RT_ROUTINE(1, 216)(&given, &own);
    return Call_Flow(&own, 2, TakeFlow);
}
