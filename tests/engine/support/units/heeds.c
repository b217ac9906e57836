#include "heeds.h"

static ResumePoint Look(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    if (!*(volatile int*)Get_event())
        return WaitFor(pause, 1, Look);
    Set_heeded(Get_event());
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    pause = NewWaiter(0);
    return Look(element);
}
