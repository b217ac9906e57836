/*
 * Sets the level to 0, then raises it by 1 until it is 10 or the program is stopped.
 */
#include "fill.h"

enum { kFull = 10 };

static ResumePoint AddLitre(struct QElement* element)
{
    if (IsStopped() || Read_Level() == kFull)
        return RunIsDone();
    Write_Level(Read_Level() + 1);
    return WaitFor(0, 200, AddLitre);
}

ResumePoint Fill(struct QElement* element)
{
    Write_Level(0);
    return AddLitre(element);
}
