#include "deaf.h"

ResumePoint Turn(struct QElement* element)
{
    Set_count(++turns);
    return Get_listens() && IsStopped() ? RunIsDone() : Turn;
}
