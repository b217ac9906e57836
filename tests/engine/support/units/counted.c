/*
 * Outputs how often it has run, counted across runs.
 */
#include "counted.h"

ResumePoint Main(struct QElement* element)
{
    Set_count(++runs);
    return RunIsDone();
}
