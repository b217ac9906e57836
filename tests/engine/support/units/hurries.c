#include "hurries.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

ResumePoint Main(struct QElement* element)
{
    const unsigned signal = NewOccurrence(), waiter = NewWaiter(signal);
    SetOccurrence(signal);
    ResumePoint next = WaitFor(waiter, -1, End);
    Set_alone(next != 0);
    return next;
}
