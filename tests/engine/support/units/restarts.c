#include "restarts.h"

static ResumePoint Look(struct QElement* element)
{
    if (IsStopped() || ends == 3) {
        Set_begun(begins);
        Set_ended(ends);
        return RunIsDone();
    }
    if (started == ends) {
        started++;
        Start_Other();
    }
    return WaitFor(pause, 1, Look);
}

ResumePoint Main(struct QElement* element)
{
    started = begins = ends = 0;
    pause = NewWaiter(0);
    other = 0;
    return Look(element);
}

static ResumePoint End(struct QElement* element)
{
    ends++;
    return 0;
}

ResumePoint Other(struct QElement* element)
{
    begins++;
    if (!other)
        other = NewWaiter(0);
    return WaitFor(other, 1, End);
}
