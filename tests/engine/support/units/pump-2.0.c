/*
 * Prints one short text and is then done.
 */
#include "pump-2.0.h"

ResumePoint Main(struct QElement* element)
{
    Print("pumping");
    return RunIsDone();
}
