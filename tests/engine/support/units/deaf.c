#include "deaf.h"

ResumePoint Turn(struct QElement* element)
{
    Set_count(++turns);
    return ((volatile struct QElement*)gElement)->codeWord && IsStopped() ? RunIsDone() : Turn;
}
