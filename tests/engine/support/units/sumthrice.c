/*
 * Calls Twice with left, 3 and 4, then Last with that total and 5.
 */
#include "sumthrice.h"

static ResumePoint End(struct QElement* element)
{
    Set_total(Last_total);
    return RunIsDone();
}

static ResumePoint AddLast(struct QElement* element) { return Call_Last(Twice_total, 5, End); }

ResumePoint Main(struct QElement* element) { return Call_Twice(Get_left(), 3, 4, AddLast); }
