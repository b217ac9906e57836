/*
 * Add counts the run, and End hands out count and sum.
 */
#include "sumsub.h"

static ResumePoint End(struct QElement* element)
{
    Set_count(runs);
    Set_total(Get_left() + Get_right());
    return RunIsDone();
}

ResumePoint Add(struct QElement* element)
{
    runs++;
    return End;
}
