#include "rests.h"

static ResumePoint Rested(struct QElement* element)
{
    Set_well(heard && TimeIsUp(pause));
    return RunIsDone();
}

static ResumePoint Heard(struct QElement* element)
{
    heard = !TimeIsUp(ear);
    return WaitFor(pause, 1, Rested);
}

ResumePoint Main(struct QElement* element)
{
    beat = NewOccurrence();
    ear = NewWaiter(beat);
    pause = NewWaiter(0);
    SetOccurrence(beat);
    return WaitFor(ear, -1, Heard);
}
