#include "shifts.h"

ResumePoint Main(struct QElement* element)
{
    runs++;
    Set_force(((int)(own * 100) + motors) * Get_current() + runs);
    return RunIsDone();
}
