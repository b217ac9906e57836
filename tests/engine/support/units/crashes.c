#include "crashes.h"

ResumePoint Crash(struct QElement* element)
{
    *(volatile int*)nowhere = 1;
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    Start_Crash();
    return 0;
}
