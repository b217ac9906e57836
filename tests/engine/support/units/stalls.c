/*
 * Counts its passes and returns itself until it is stopped.
 */
#include "stalls.h"

ResumePoint Wait(struct QElement* element)
{
    runs++;
    return IsStopped() ? RunIsDone() : Wait;
}
