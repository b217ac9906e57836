/*
 * Main passes End to Call_First, and End then copies First's total.
 */
#include "caller.h"

static ResumePoint End(struct QElement* element)
{
    Set_total(First_total);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_First(1, End); }
