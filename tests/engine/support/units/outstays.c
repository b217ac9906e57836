#include "outstays.h"

static ResumePoint Wait(struct QElement* element) { return IsStopped() ? RunIsDone() : WaitFor(0, 1000, Wait); }

ResumePoint Main(struct QElement* element)
{
    Set_ran(1);
    return Wait(element);
}
