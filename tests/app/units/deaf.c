#include "deaf.h"

ResumePoint Turn(struct QElement* element)
{
    Set_count(++turns);
    return ((volatile struct QElement*)gElement)->codeWords[1] && IsStopped() ? RunIsDone() : Turn;
}
