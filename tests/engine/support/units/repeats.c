#include "repeats.h"

static ResumePoint Look(struct QElement* element);

static ResumePoint Rested(struct QElement* element)
{
    good += Rest_well;
    Set_well(good);
    Set_done(++calls);
    return Look(element);
}

static ResumePoint Look(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    return calls < Get_rounds() ? Call_Rest(Rested) : WaitFor(pause, 1, Look);
}

ResumePoint Main(struct QElement* element)
{
    calls = good = 0;
    pause = NewWaiter(0);
    return Look(element);
}
