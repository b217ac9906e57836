#include "jostles.h"

/* Computes a millisecond at a time. */
static ResumePoint Step(struct QElement* element)
{
    for (const unsigned now = MilliSecs(); MilliSecs() == now;) {
    }
    Set_done(++made);
    return made < Get_steps() && !IsStopped() ? Step : RunIsDone();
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
    return RunIsDone();
}
ResumePoint Main(struct QElement* element)
{
    begins = made = 0;
    Start_Other();
    return Hurry(element);
}
