/*
 * Adds its number of runs to 300 times the current.
 */
#include "ratio.h"

ResumePoint Main(struct QElement* element)
{
    runs++;
    Set_force(300 * Get_current() + runs);
    return RunIsDone();
}
