#include "toils.h"

ResumePoint Toil(struct QElement* element)
{
    Set_count(++turns);
    return IsStopped() ? RunIsDone() : Toil;
}
