/*
 * Adds 1 to its step and ends in one step.
 */
#include "small.h"

ResumePoint Add(struct QElement* element)
{
    Set_total(Get_step() + 1);
    return RunIsDone();
}
