/*
 * Has Relay run the given rounds and passes its total on.
 */
#include "between.h"

static ResumePoint End(struct QElement* element)
{
    Set_total(Relay_total);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Relay(Get_rounds(), End); }
