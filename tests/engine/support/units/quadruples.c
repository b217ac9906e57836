/*
 * Gives four times the number, unless the unit was stopped.
 */
#include "quadruples.h"

ResumePoint Main(struct QElement* element)
{
    if (!IsStopped())
        Set_twofold(4 * Get_number());
    return RunIsDone();
}
