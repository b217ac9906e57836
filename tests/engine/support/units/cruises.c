#include "cruises.h"

ResumePoint Main(struct QElement* element)
{
    runs++;
    Set_force(own * Get_current() + runs);
    return RunIsDone();
}
