/*
 * Asks two objects in turn, Ask and then AskToo, and keeps the objects they hand back in heir and
 * other. End sums up the data of both.
 */
#include "kin_asks.h"

/* Adds up all levels of private data, each of which has one number. */
static unsigned Sum(unsigned sum, const struct ClassValue* value, int levels)
{
    /* The order of levels matters: 5 and 7 give 31 * 5 + 7 = 162. */
    for (int i = 0; i < levels; i++)
        sum = 31 * sum + ((const unsigned*)value->data)[i];
    return sum;
}

static ResumePoint End(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    UDClassInstCopy(&AskToo_same, &other);
    Set_second(AskToo_result);
    Set_data(Sum(Sum(0, heir, heirs_levels), other, others_levels));
    return RunIsDone();
}

static ResumePoint GoOn(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    UDClassInstCopy(&Ask_same, &heir);
    Set_first(Ask_result);
    UDClassInstCopy(&other, &thread);
    return Call_AskToo(&thread, Get_depth(), End);
}

ResumePoint Main(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    /* Stays -1 if a stop comes before the answer. */
    Set_first(-1);
    Set_second(-1);
    UDClassInstCopy(&heir, &wire);
    return Call_Ask(&wire, Get_depth(), GoOn);
}
