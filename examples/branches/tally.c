/*
 * Adds the value to total, which isn't reset here, and returns the sum.
 */
#include "tally.h"

ResumePoint Add(struct QElement* element)
{
    total += Get_value();
    Set_sum(total);
    return RunIsDone();
}
