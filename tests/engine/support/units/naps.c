#include "naps.h"

static ResumePoint Wake(struct QElement* element) { return IsStopped() ? RunIsDone() : WaitFor(pause, -1, Wake); }

ResumePoint Sleep(struct QElement* element)
{
    pause = NewWaiter(0);
    return Wake(element);
}
