#include "entrusts.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

ResumePoint Main(struct QElement* element)
{
    char room[20];
    __asm__ volatile("" : : "r"(room) : "memory");  /* so that it stays until the call has returned */
    return Call_Other(End);
}
