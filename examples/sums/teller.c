#include "teller.h"

ResumePoint Tell(struct QElement* element)
{
    Print("%d. With %d it makes %d", ++lines, Get_number(), Get_total());
    return RunIsDone();
}
