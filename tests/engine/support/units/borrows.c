/*
 * Goes through Begin and Five in a fixed order, At, After, At, Call, After, and asks at each step
 * whether it has been stopped. Once Five has been called, After_Five follows even then, only
 * without a result.
 */
#include "borrows.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

static ResumePoint TakeFive(struct QElement* element)
{
    if (!IsStopped())
        Set_result(Five_fivefold);
    return After_Five(End);
}

static ResumePoint CallFive(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Five(Get_number(), TakeFive); }
static ResumePoint BehindBegin(struct QElement* element) { return IsStopped() ? RunIsDone() : At_Five(CallFive); }
static ResumePoint Begin(struct QElement* element) { return IsStopped() ? RunIsDone() : After_Begin(BehindBegin); }

ResumePoint Main(struct QElement* element) { return At_Begin(Begin); }
