#include "jostles.h"

/* Computes a millisecond at a time. The steps count from when the other clump goes on, which doesn't wait until this one has ended. */
static ResumePoint Step(struct QElement* element)
{
    enum { kTooMany = 3000 };
    for (const unsigned now = MilliSecs(); MilliSecs() == now;) {
    }
    made++;
    further += hasHurried;
    Set_done(further);
    return further < Get_steps() && made < kTooMany && !IsStopped() ? Step : RunIsDone();
}
ResumePoint Other(struct QElement* element)
{
    Set_begun(++begins);
    return Step(element);
}

static ResumePoint Hurry(struct QElement* element)
{
    if (!made && !IsStopped())
        return Hurry;
    Start_Other();
    hasHurried = 1;
    return RunIsDone();
}
ResumePoint Main(struct QElement* element)
{
    begins = made = further = hasHurried = 0;
    Start_Other();
    return Hurry(element);
}
