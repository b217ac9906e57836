/*
 * Calls First with left and middle, then Second with that total and right, and hands out both
 * results of Second.
 */
#include "sumtwice.h"

static ResumePoint End(struct QElement* element)
{
    Set_total(Second_total);
    Set_calls(Second_count);
    return RunIsDone();
}

static ResumePoint AddRight(struct QElement* element) { return Call_Second(First_total, Get_right(), End); }

ResumePoint Main(struct QElement* element) { return Call_First(Get_left(), Get_middle(), AddRight); }
