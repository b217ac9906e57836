/*
 * Adds up the odd numbers to last and has Tell print each step before the next.
 */
#include "odds.h"

static ResumePoint Next(struct QElement* element)
{
    if (number > Get_last()) {
        Set_sum(total);
        return RunIsDone();
    }
    total += number;
    number += 2;
    /* number has already moved on, so 2 is taken off again. */
    return Call_Tell(number - 2, total, Next);
}

ResumePoint Add(struct QElement* element)
{
    number = 1;
    total = 0;
    return Next(element);
}
