#include "mixes.h"

int RT_ROUTINE(1, 216)(struct ClassValue** from, struct ClassValue** to);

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
    RT_ROUTINE(1, 216)(&given, &own);
    return Call_Stir(&own, Get_gate(), TakeTurns);
}
