/*
 * Draws squares, each from half of what another unit returns.
 */
#include "draws.h"

static ResumePoint Draw(struct QElement* element)
{
    const double half = Multiply_twofold / 2;
    Draw_square(half * half);
    /* With a last number of 3 it calls for 1, 2 and 3, and with 0 still for 1. */
    return number++ < Get_last() ? Call_Multiply(number, Draw) : RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    number = 1;
    return Call_Multiply(number, Draw);
}
