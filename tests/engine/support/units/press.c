/*
 * Calls Turn, then Open, and adds the forces of both to a constant.
 */
#include "press.h"

static ResumePoint End(struct QElement* element)
{
    Set_force(Turn_force + Open_force + 60000000);
    return RunIsDone();
}

static ResumePoint Open(struct QElement* element) { return Call_Open(Get_current(), End); }

ResumePoint Main(struct QElement* element) { return Call_Turn(Get_current(), Open); }
