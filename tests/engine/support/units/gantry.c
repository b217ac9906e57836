#include "gantry.h"

static ResumePoint TakeTurns(struct QElement* element)
{
    if (!IsStopped())
        Set_turns(Hold_turns);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Hold(Get_gate(), TakeTurns); }
