#include "valve.h"

ResumePoint Main(struct QElement* element)
{
    runs++;
    Set_force(400 * Get_current() + runs);
    return RunIsDone();
}
