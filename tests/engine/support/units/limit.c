/*
 * Asks to stop above 40, unless it is stopped already.
 */
#include "limit.h"

ResumePoint Main(struct QElement* element)
{
    if (!IsStopped())
        Set_stop(Get_value() > 40);
    return RunIsDone();
}
