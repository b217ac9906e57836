/*
 * Gives the lookup priority of its data space as rank.
 */
#include "rank.h"

ResumePoint Main(struct QElement* element)
{
    Set_rank(gDataSpace->lookupPriority);
    return RunIsDone();
}
