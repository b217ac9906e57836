/*
 * Prints 1 to last with a wait between, and one line even if last is 0.
 */
#include "count.h"

static ResumePoint Tell(struct QElement* element)
{
    number++;
    Print("Number %d of %d", number, Get_last());
    return number < Get_last() && !IsStopped() ? WaitFor(0, 200, Tell) : RunIsDone();
}

ResumePoint Count(struct QElement* element)
{
    number = 0;
    return Tell(element);
}
