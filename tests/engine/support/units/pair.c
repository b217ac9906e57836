#include "pair.h"

static ResumePoint End(struct QElement* element)
{
    Set_met(there);
    return ClumpIsDone(&running);
}

ResumePoint Other(struct QElement* element) { return Call_Second((unsigned)&there, End); }

ResumePoint Main(struct QElement* element)
{
    there = 0;
    running = 2;
    Start_Other();
    return Call_First((unsigned)&there, End);
}
