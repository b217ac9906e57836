/*
 * Calls Work in one round after another, 3 rounds making 3 calls, unless the run is stopped
 * earlier.
 */
#include "foreman.h"

static ResumePoint Next(struct QElement* element) { return left-- > 0 && !IsStopped() ? Call_Work(0, Next) : RunIsDone(); }

ResumePoint Main(struct QElement* element)
{
    left = Get_rounds();
    return Next(element);
}
