#include "turboflow.h"

ResumePoint Main(struct QElement* element)
{
    Set_flow(1000 * Get_hours() + *(int*)Get_pump()->data);
    return RunIsDone();
}
