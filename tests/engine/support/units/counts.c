/*
 * Draws the running sum of its step, first at once and then after each wait, until it is stopped.
 */
#include "counts.h"

static ResumePoint Count(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    turns += Get_step();
    Draw_count(turns);
    return WaitFor(pause, 5, Count);
}

ResumePoint Main(struct QElement* element)
{
    turns = 0;
    pause = NewWaiter(0);
    return Count(element);
}
