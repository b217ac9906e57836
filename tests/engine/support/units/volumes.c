#include "volumes.h"

static ResumePoint Computed(struct QElement* element)
{
    Set_volume(Cube_cube);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element) { return Call_Cube(Get_side(), Computed); }
