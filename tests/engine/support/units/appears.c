/*
 * Sets next to number plus one and ends the run.
 */
#include "appears.h"

ResumePoint Main(struct QElement* element)
{
    Set_next(Get_number() + 1);
    return RunIsDone();
}
