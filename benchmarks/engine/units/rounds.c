/*
 * Calls Small 10,000 times, one after another, unless it is stopped.
 */
#include "rounds.h"

static ResumePoint Again(struct QElement* element) { return IsStopped() || --left < 0 ? RunIsDone() : Call_Small(1, Again); }

ResumePoint Main(struct QElement* element)
{
    left = 10000;
    return Again(element);
}
