/*
 * Stores the number plus one as the sum, in one step.
 */
#include "panel.h"

ResumePoint Add(struct QElement* element)
{
    Set_sum(Get_number() + 1);
    return RunIsDone();
}
