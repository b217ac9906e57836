#include "descends.h"

static ResumePoint Rise(struct QElement* element)
{
    Set_depth(Below_depth + 1);
    return RunIsDone();
}

ResumePoint Step(struct QElement* element)
{
    char room[2000];
    __asm__ volatile("" : : "r"(room) : "memory");  /* so that it stays until the call has returned */
    if (Get_steps() > 0 && !IsStopped())
        return Call_Below(Get_steps() - 1, Rise);
    Set_depth(0);
    return RunIsDone();
}
