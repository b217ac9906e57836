/*
 * Prints from a second clump, while neither clump reports the end of the run.
 */
#include "drops.h"

ResumePoint Other(struct QElement* element)
{
    Print("dropped");
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    (void)RunIsDone;
    Start_Other();
    return 0;
}
