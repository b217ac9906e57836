#include "torque.h"

ResumePoint Main(struct QElement* element)
{
    runs++;
    Set_force(100 * Get_current() + runs);
    return RunIsDone();
}
