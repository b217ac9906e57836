/*
 * Calls the routine with object 0 if calls is set; otherwise done is true without a call.
 */
#include "foreign.h"

int RT_ROUTINE(33, 3)(int object);

ResumePoint Main(struct QElement* element)
{
    Set_done(!Get_calls() || RT_ROUTINE(33, 3)(0));
    return RunIsDone();
}
