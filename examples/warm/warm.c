/*
 * Moves the warmth a quarter of the way to the target at each step, from 15 towards 23 first to
 * 17, and prints when the rounded value changes.
 */
#include "warm.h"

static ResumePoint GoOn(struct QElement* element)
{
    if (Get_stop() || IsStopped())
        return RunIsDone();
    now += (Get_target() - now) / 4;
    Set_warmth(now);
    if (told != rint(now))
        Print("%.0f degrees, %.1f are wanted", told = rint(now), Get_target());
    return WaitFor(0, 200, GoOn);
}

ResumePoint Warm(struct QElement* element)
{
    now = told = 15;
    return GoOn(element);
}
