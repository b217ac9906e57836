/*
 * Goes through At_Times first, then sets five times the number unless stopped: 4 gives 20.
 */
#include "fives.h"

static ResumePoint Times(struct QElement* element)
{
    if (!IsStopped())
        Set_fivefold(5 * Get_number());
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return At_Times(Times); }
