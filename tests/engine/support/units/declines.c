/*
 * Stops with the given code, or outputs 1 if that is 0.
 */
#include "declines.h"
ResumePoint Main(struct QElement* element)
{
    if (Get_code())
        return StopWith(Get_code(), 0);
    Set_done(1);
    return RunIsDone();
}
