/*
 * Prepare returns itself until 20 ms have passed or a stop comes, and then sets grown to 42. Main
 * waits just as long before End hands out grown.
 */
#include "sprouts.h"

enum { kMoment = 20 };

ResumePoint Prepare(struct QElement* element)
{
    /* The time is taken in the first pass only. isBegun is 0 again at the end, so another Prepare
       measures anew. */
    if (!isBegun)
        begun = MilliSecs();
    isBegun = !IsStopped() && MilliSecs() - begun < kMoment;
    if (isBegun)
        return Prepare;
    grown = 42;
    return RunIsDone();
}

static ResumePoint End(struct QElement* element)
{
    Set_result(grown);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return WaitFor(0, kMoment, End); }
