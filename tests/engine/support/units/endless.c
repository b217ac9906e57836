/*
 * Counts a turn at each resume and names itself as the next step until the run is stopped.
 */
#include "endless.h"

ResumePoint Count(struct QElement* element)
{
    Set_count(++turns);
    return IsStopped() ? RunIsDone() : Count;
}
