/*
 * Names itself as the next step, and so keeps yielding until it is stopped.
 */
#include "dawdles.h"

ResumePoint Main(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    return Main;
}
