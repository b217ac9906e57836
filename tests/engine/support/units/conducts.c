#include "conducts.h"

static ResumePoint End(struct QElement* element)
{
    Set_waits(Beat_waits);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Beat(End); }
