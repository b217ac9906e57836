/*
 * Cuts own times 280 to an integer, multiplies it by current and adds the number of runs.
 */
#include "strolls.h"

ResumePoint Main(struct QElement* element)
{
    runs++;
    Set_force((int)(own * 280) * Get_current() + runs);
    return RunIsDone();
}
