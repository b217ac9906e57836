#include "winches.h"

static ResumePoint Turned(struct QElement* element)
{
    Print("The winch is at %d", Turn_result);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Turn(45, Turned); }
