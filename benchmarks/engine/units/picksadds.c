/*
 * Calls the unit behind target while left falls, checking every sum.
 */
#include "unitfile/References.h"
#include "picksadds.h"

static ResumePoint Again(struct QElement* element)
{
    const int failed = ReferenceError() ? ReferenceError() : sum != left + one;
    if (!failed && --left > 0 && !IsStopped())
        return CallUnit(Get_target(), TERMINALS(&left, &one, &sum), Again);
    Set_failed(failed);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    left = Get_rounds();
    /* No call precedes the first Again, so its check needs a fitting sum. */
    sum = left + one;
    gElement->codeWord = 0;
    return Again(element);
}
