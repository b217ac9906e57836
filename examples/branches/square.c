/*
 * Multiplies the number by itself and returns the product.
 */
#include "square.h"

ResumePoint Compute(struct QElement* element)
{
    Set_result(Get_number() * Get_number());
    return RunIsDone();
}
