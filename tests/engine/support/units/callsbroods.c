/*
 * Calls Brood and passes its result on.
 */
#include "callsbroods.h"

static ResumePoint End(struct QElement* element)
{
    Set_result(Brood_result);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Brood(End); }
