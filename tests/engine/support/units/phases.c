#include "phases.h"

ResumePoint Main(struct QElement* element)
{
    Set_twice(2 * Get_number());
    return RunIsDone();
}
