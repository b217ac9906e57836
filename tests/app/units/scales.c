#include "scales.h"

ResumePoint Main(struct QElement* element)
{
    runs++;
    Set_force(700 * Get_current() + runs);
    return RunIsDone();
}
