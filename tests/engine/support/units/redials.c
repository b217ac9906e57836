/*
 * Calls Desert the given number of times in turn, updating the strays between calls.
 */
#include "redials.h"

static ResumePoint Next(struct QElement* element)
{
    Set_strays(Desert_strays);
    return left-- ? Call_Desert(Get_port(), Next) : RunIsDone();
}
ResumePoint Main(struct QElement* element)
{
    left = Get_calls();
    return Next(element);
}
