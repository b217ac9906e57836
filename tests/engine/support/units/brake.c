/*
 * Gives 200 times current plus runs, which Main does not reset: current 2 in the third run from 0
 * gives 403.
 */
#include "brake.h"

ResumePoint Main(struct QElement* element)
{
    runs++;
    Set_force(200 * Get_current() + runs);
    return RunIsDone();
}
