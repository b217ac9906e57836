/*
 * Sets the level to ten times the inflow, so 3 gives 30.
 */
#include "fills.h"

ResumePoint Main(struct QElement* element)
{
    Set_level(10 * Get_inflow());
    return RunIsDone();
}
