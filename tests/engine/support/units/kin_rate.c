/*
 * Calls Up at the same depth, keeps its object unless stopped, and gives back three times its
 * result.
 */
#include "kin_rate.h"
#include "Kin.h"

static ResumePoint End(struct QElement* element)
{
    if (!IsStopped())
        UDClassInstCopy(&Up_same, &copy);
    return GiveBack(3 * Up_result);
}

ResumePoint Main(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    TakeObject(Get_self());
    return Call_Up(&copy, Get_depth(), End);
}
