/*
 * Subtracts two numbers and counts its calls in runs.
 */
#include "less.h"

ResumePoint Subtract(struct QElement* element)
{
    runs++;
    Set_count(runs);
    Set_total(Get_left() - Get_right());
    return RunIsDone();
}
