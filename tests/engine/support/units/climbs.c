/*
 * Calls two units in turn, the second with the number plus one, and adds up their results.
 */
#include "climbs.h"

static ResumePoint End(struct QElement* element)
{
    Set_sum(First_twice + Second_twice);
    return RunIsDone();
}

static ResumePoint GoOn(struct QElement* element) { return Call_Second(Get_number() + 1, End); }

ResumePoint Main(struct QElement* element) { return Call_First(Get_number(), GoOn); }
