#include "pulse.h"

/* Whichever clump is the last one ends the run. */
static ResumePoint Stop(void) { return __atomic_sub_fetch(&running, 1, __ATOMIC_ACQ_REL) ? 0 : RunIsDone(); }

static ResumePoint GiveBeat(struct QElement* element)
{
    if (IsStopped())
        return Stop();
    SetOccurrence(beat);
    return WaitFor(pause, 1000, GiveBeat);
}

static ResumePoint TellBeat(struct QElement* element)
{
    if (IsStopped())
        return Stop();
    Print("Beat %d", ++beats);
    return WaitFor(ear, -1, TellBeat);
}

ResumePoint Beat(struct QElement* element)
{
    beats = 0;
    running = 2;
    beat = NewOccurrence();
    pause = NewWaiter(0);
    Start_Answer();
    return WaitFor(pause, 1000, GiveBeat);
}

ResumePoint Answer(struct QElement* element)
{
    ear = NewWaiter(beat);
    return WaitFor(ear, -1, TellBeat);
}
