/*
 * Outputs a third of the total that another unit returns.
 */
#include "divides.h"

static ResumePoint Added(struct QElement* element)
{
    Set_result(Add_total / 3);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element) { return Call_Add(Get_number(), 0, Added); }
