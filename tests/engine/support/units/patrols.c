#include "patrols.h"

static ResumePoint Count(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    turns += Get_step();
    Draw_count(turns);
    return WaitFor(pause, 5, Count);
}

static ResumePoint Begin(struct QElement* element)
{
    turns = Double_twofold;
    pause = NewWaiter(0);
    return Count(element);
}

ResumePoint Main(struct QElement* element) { return Call_Double(0, Begin); }
