#include "mixes.h"

static ResumePoint TakeSum(struct QElement* element)
{
    if (!IsStopped())
        Set_turns(Add_total - Read_Limits_top());
    return RunIsDone();
}
static ResumePoint TakeTurns(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Add(Stir_turns, Read_Limits_top(), TakeSum); }

ResumePoint Main(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    struct ClassValue* given = Get_mixer();
    UDClassInstCopy(&given, &own);
    return Call_Stir(&own, Get_gate(), TakeTurns);
}
