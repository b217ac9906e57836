/*
 * Sets the number to 1 and reports the run as done.
 */
#include "start.h"

ResumePoint Start(struct QElement* element)
{
    Set_number(1);
    return RunIsDone();
}
