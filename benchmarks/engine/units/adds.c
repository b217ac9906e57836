#include "adds.h"

ResumePoint Add(struct QElement* element)
{
    Set_total(Get_left() + Get_right());
    return RunIsDone();
}
