/*
 * Works out flow from two integers in the pump's data: 3 hours with 4 and 5 give 3 * 4 + 5 = 17.
 */
#include "boosts.h"

ResumePoint Main(struct QElement* element)
{
    const int* speedAndBoost = (const int*)Get_pump()->data;
    Set_flow(Get_hours() * speedAndBoost[0] + speedAndBoost[1]);
    return RunIsDone();
}
