#include "wells.h"

ResumePoint Main(struct QElement* element)
{
    Set_flow(Get_hours() * *(int*)own->data);
    return RunIsDone();
}
