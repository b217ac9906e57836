#include "gears.h"

static ResumePoint End(struct QElement* element)
{
    Set_force(Turn_force + 10000000);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Turn(Get_current(), End); }
