#include "prepares.h"

ResumePoint Prepare(struct QElement* element)
{
    level = 42;
    prepared++;
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    Set_known(level);
    Set_times(prepared);
    return RunIsDone();
}
