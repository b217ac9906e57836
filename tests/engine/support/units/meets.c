#include "meets.h"

static ResumePoint Look(struct QElement* element)
{
    return *(volatile int*)Get_place() == 2 || IsStopped() ? RunIsDone() : WaitFor(pause, 1, Look);
}

ResumePoint Meet(struct QElement* element)
{
    pause = NewWaiter(0);
    __atomic_add_fetch((int*)Get_place(), 1, __ATOMIC_ACQ_REL);
    return Look(element);
}
