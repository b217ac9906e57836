/*
 * Two clumps share an occurrence: Beat sets it at intervals, while Answer waits for it and prints
 * a count. Once stopped, each leaves through ClumpIsDone.
 */
#include "pulse.h"

static ResumePoint GiveBeat(struct QElement* element)
{
    if (IsStopped())
        return ClumpIsDone(&running);
    SetOccurrence(beat);
    return WaitFor(0, 1000, GiveBeat);
}

static ResumePoint TellBeat(struct QElement* element)
{
    if (IsStopped())
        return ClumpIsDone(&running);
    Print("Beat %d", ++beats);
    return WaitFor(ear, kForEver, TellBeat);
}

ResumePoint Beat(struct QElement* element)
{
    beats = 0;
    running = 2;
    /* Has to exist before Answer starts and makes its waiter from it. */
    beat = NewOccurrence();
    Start_Answer();
    return WaitFor(0, 1000, GiveBeat);
}

ResumePoint Answer(struct QElement* element)
{
    ear = NewWaiter(beat);
    return WaitFor(ear, kForEver, TellBeat);
}
