/*
 * Passes its input and 2 to another unit, and outputs the total.
 */
#include "cites.h"

static ResumePoint End(struct QElement* element)
{
    Set_total(Add_total);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Add(Get_left(), 2, End); }
