#include "patient.h"

static ResumePoint Look(struct QElement* element)
{
    return !Get_word() || *(volatile int*)Get_word() || IsStopped() ? RunIsDone() : WaitFor(pause, 1, Look);
}

ResumePoint Main(struct QElement* element)
{
    pause = NewWaiter(0);
    return Look(element);
}
