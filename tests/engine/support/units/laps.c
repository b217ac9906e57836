/*
 * Adds to a sum that isn't reset here, then may wait until stopped.
 */
#include "laps.h"

static ResumePoint End(struct QElement* element) { return Get_waits() && !IsStopped() ? WaitFor(0, -1, End) : RunIsDone(); }

ResumePoint Main(struct QElement* element)
{
    Set_total(sum += Get_step());
    return End(element);
}
