#include "mounts.h"

ResumePoint Main(struct QElement* element)
{
    Set_count(++runs);
    Set_total(Get_left() + (*Place_right())++);
    return RunIsDone();
}
