#include "sum.h"

ResumePoint Add(struct QElement* element)
{
    Set_runs(Get_runs() + 1);
    Set_count(Get_runs());
    Set_total(Get_left() + Get_right());
    return RunIsDone();
}
