/*
 * Adds left and right, doubles the sum by a call and shows it, with an At_ call before and an
 * After_ call behind each of the three. Every call names the step that goes on after it, and total
 * and twice carry the values between the steps.
 */
#include "steps.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

static ResumePoint Show(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    Set_result(twice);
    return After_Show(End);
}

static ResumePoint AfterCall(struct QElement* element) { return IsStopped() ? RunIsDone() : At_Show(Show); }

/* The result is taken before anything else, and the stop is looked for only in AfterCall. */
static ResumePoint TakeResult(struct QElement* element)
{
    twice = Double_twofold;
    return After_Double(AfterCall);
}

static ResumePoint CallDouble(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Double(total, TakeResult); }

static ResumePoint AfterSum(struct QElement* element) { return IsStopped() ? RunIsDone() : At_Double(CallDouble); }

static ResumePoint Sum(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    total = Get_left() + Get_right();
    return After_Sum(AfterSum);
}

ResumePoint Main(struct QElement* element) { return At_Sum(Sum); }
