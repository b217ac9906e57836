/*
 * Prints the level when it has changed since the last look, until 10 or a stop; a first 0 isn't
 * printed.
 */
#include "watch.h"

enum { kFull = 10 };

static ResumePoint Look(struct QElement* element)
{
    const int level = Read_Level();
    if (level != seen)
        Print("%d of %d litres", level, kFull);
    seen = level;
    return IsStopped() || level == kFull ? RunIsDone() : WaitFor(0, 50, Look);
}

ResumePoint Watch(struct QElement* element)
{
    seen = 0;
    return Look(element);
}
