/*
 * Calls Next with one depth less and gives back five times its result, or 0 without depth left.
 */
#include "kin_cost.h"
#include "Kin.h"

static ResumePoint End(struct QElement* element)
{
    if (!IsStopped())
        UDClassInstCopy(&Next_same, &copy);
    return GiveBack(5 * Next_result);
}

ResumePoint Main(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    TakeObject(Get_self());
    return Get_depth() > 0 ? Call_Next(&copy, Get_depth() - 1, End) : GiveBack(0);
}
