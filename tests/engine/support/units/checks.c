/*
 * Calls another unit once per round, and counts the totals that differ from the expected ones.
 */
#include "checks.h"

static ResumePoint Check(struct QElement* element);

static ResumePoint Next(struct QElement* element)
{
    if (++round <= Get_rounds() && !IsStopped())
        return Call_Other(20 + round % 9, Check);
    Set_wrong(bad);
    /* One too many by now: after 3 rounds it is 4. */
    Set_done(round - 1);
    return RunIsDone();
}

static ResumePoint Check(struct QElement* element)
{
    bad += !IsStopped() && Other_total != 20 + round % 9;
    return Next(element);
}

ResumePoint Main(struct QElement* element)
{
    round = bad = 0;
    return Next(element);
}
