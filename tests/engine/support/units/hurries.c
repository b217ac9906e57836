#include "hurries.h"

static ResumePoint Turn(struct QElement* element)
{
    Set_turns(count);
    if (count == 100 || IsStopped())
        return RunIsDone();
    count++;
    SetOccurrence(signal);
    return WaitFor(ear, -1, Turn);
}

ResumePoint Main(struct QElement* element)
{
    count = 0;
    signal = NewOccurrence();
    ear = NewWaiter(signal);
    return Turn(element);
}
