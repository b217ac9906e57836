/*
 * Calls Turn, then reports its force plus 80000000.
 */
#include "irrigates.h"

static ResumePoint End(struct QElement* element)
{
    Set_force(Turn_force + 80000000);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Turn(Get_current(), &own, End); }
