#include "Checks.h"
#include "hastens.h"

enum { kTurns = 5, kRests = 3, kRest = 20 };

static ResumePoint End(struct QElement* element)
{
    CHECK(turns == kTurns && begins == 1);
    return __atomic_sub_fetch(&running, 1, __ATOMIC_ACQ_REL) ? 0 : ChecksAreDone();
}

/* The other clump: Main has made the waiter for it, and has set the signal before this clump waits. */
static ResumePoint Turn(struct QElement* element)
{
    if (++turns < kTurns && !IsStopped())
        return WaitFor(otherPause, 1, Turn);
    SetOccurrence(beat);
    return __atomic_sub_fetch(&running, 1, __ATOMIC_ACQ_REL) ? 0 : ChecksAreDone();
}
static ResumePoint Listen(struct QElement* element) { return WaitFor(otherEar, kForEver, Turn); }
ResumePoint Other(struct QElement* element)
{
    if (begins++)
        return 0;  /* a stop has ended it before Main started it again */
    return WaitFor(otherPause, 30, Listen);
}

static ResumePoint StartAgain(struct QElement* element)
{
    for (int i = 0; i < 3; i++)
        Start_Other();
    SetOccurrence(signal);
    return WaitFor(ear, kForEver, End);
}
static ResumePoint StartOther(void)
{
    running = 2;
    Start_Other();
    return WaitFor(0, 1, StartAgain);
}

static ResumePoint Rest(struct QElement* element)
{
    if (rests++ < kRests && !IsStopped())
        return WaitFor(forgotten, kRest, Rest);
    CHECK(MilliSecs() - begun >= kRests * (kRest - 1));
    return StartOther();
}

/* A loop that is late and has to catch up. */
static ResumePoint Step(struct QElement* element)
{
    due += 10;
    if (++late < 10 && !IsStopped())
        return WaitFor(forgotten, due - MilliSecs(), Step);
    begun = MilliSecs();
    return Rest(element);
}

ResumePoint Main(struct QElement* element)
{
    late = rests = turns = begins = 0;
    beat = NewOccurrence();
    signal = NewOccurrence();
    ear = NewWaiter(beat);
    otherEar = NewWaiter(signal);
    otherPause = NewWaiter(0);
    due = MilliSecs() - 1000;
    return Step(element);
}
