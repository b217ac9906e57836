#include "mixes.h"

static ResumePoint TakeTurns(struct QElement* element)
{
    if (!IsStopped())
        Set_turns(Stir_turns);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    struct ClassValue* given = Get_mixer();
    UDClassInstCopy(&given, &own);
    return Call_Stir(&own, Get_gate(), TakeTurns);
}
