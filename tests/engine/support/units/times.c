#include "times.h"

ResumePoint Multiply(struct QElement* element)
{
    runs++;
    Set_count(runs);
    Set_total(Get_left() * Get_right());
    return RunIsDone();
}
