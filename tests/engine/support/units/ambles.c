/*
 * Calls Relay and, once it has finished, copies Relay_rank to rank.
 */
#include "ambles.h"

static ResumePoint End(struct QElement* element)
{
    Set_rank(Relay_rank);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Relay(End); }
