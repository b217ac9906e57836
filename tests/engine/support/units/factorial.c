/*
 * Multiplies the number by the product that a call for the next smaller one returns: 3 gives 3 * 2
 * * 1 = 6, and 1 or less gives 1.
 */
#include "factorial.h"

static ResumePoint Finish(struct QElement* element)
{
    Set_product(Get_number() * Smaller_product);
    return RunIsDone();
}

ResumePoint Multiply(struct QElement* element)
{
    if (Get_number() > 1)
        return Call_Smaller(Get_number() - 1, Finish);
    Set_product(1);
    return RunIsDone();
}
