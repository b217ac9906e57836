/*
 * Calls Double and then Count, one after the other, and reports both results at the end.
 */
#include "keeps.h"

static ResumePoint End(struct QElement* element)
{
    Set_twice(Double_twofold);
    Set_count(Count_count);
    return RunIsDone();
}
static ResumePoint Doubled(struct QElement* element) { return Call_Count(End); }

ResumePoint Main(struct QElement* element) { return Call_Double(Get_number(), Doubled); }
