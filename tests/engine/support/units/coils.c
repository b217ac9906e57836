/*
 * Calls an inner unit with one level less, or at depth 0 the one that holds, and passes on its
 * turns unless stopped.
 */
#include "coils.h"

static ResumePoint TakeInnerTurns(struct QElement* element)
{
    if (!IsStopped())
        Set_turns(Inner_turns);
    return RunIsDone();
}

static ResumePoint TakeTurns(struct QElement* element)
{
    if (!IsStopped())
        Set_turns(Hold_turns);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    return Get_depth() > 0 ? Call_Inner(Get_gate(), Get_depth() - 1, TakeInnerTurns) : Call_Hold(Get_gate(), TakeTurns);
}
