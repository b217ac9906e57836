#include "thirds.h"

static ResumePoint Added(struct QElement* element)
{
    Set_third(Add_total / 3);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element) { return Call_Add(Get_number(), 0, Added); }
