/*
 * Hands its code input back unchanged, in a single step.
 */
#include "notes.h"

ResumePoint Main(struct QElement* element)
{
    Set_seen(Get_code());
    return RunIsDone();
}
