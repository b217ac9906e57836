/*
 * Sets the price to a constant 4 and is done.
 */
#include "prices.h"

ResumePoint Main(struct QElement* element)
{
    Set_price(4);
    return RunIsDone();
}
