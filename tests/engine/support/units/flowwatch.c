/*
 * Reports the flow, its error and the number of looks, then watches for the next look until the
 * limit is reached or the run is stopped.
 */
#include "flowwatch.h"

static ResumePoint Look(struct QElement* element)
{
    const double flow = Read_Flow();
    Set_seen(flow);
    Set_error(Flow_error);
    Set_looks(++count);
    return IsStopped() || flow >= Get_limit() ? RunIsDone() : Watch_Flow(-1, Look);
}

ResumePoint Watch(struct QElement* element)
{
    count = 0;
    return Look(element);
}
