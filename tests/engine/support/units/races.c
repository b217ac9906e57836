/*
 * Two chains call One and Ten, and each checks that the total grows by exactly its own step
 * between two calls. `running` must be 2 before Other starts, since both chains end through it.
 */
#include "races.h"

/* After a stop it isn't known whether the last call has counted. */
static void Check(int total, int* before, int step)
{
    /* A `before` of 0 means there is nothing to compare with. With 20 before and a step of 10,
       only 30 passes. */
    if (*before && total != *before + step && !IsStopped())
        Set_wrong(total);
    *before = IsStopped() ? 0 : total;
}

static ResumePoint OneRan(struct QElement* element);
static ResumePoint RunOne(void) { return first++ < Get_rounds() && !IsStopped() ? Call_One(1, 0, OneRan) : ClumpIsDone(&running); }
static ResumePoint OneRan(struct QElement* element)
{
    Check(One_total, &ones, 1);
    return RunOne();
}

static ResumePoint TenRan(struct QElement* element);
static ResumePoint RunTen(void) { return second++ < Get_rounds() && !IsStopped() ? Call_Ten(10, 0, TenRan) : ClumpIsDone(&running); }
static ResumePoint TenRan(struct QElement* element)
{
    Check(Ten_total, &tens, 10);
    return RunTen();
}
ResumePoint Other(struct QElement* element) { return RunTen(); }

ResumePoint Main(struct QElement* element)
{
    first = second = 0;
    running = 2;
    Start_Other();
    return RunOne();
}
