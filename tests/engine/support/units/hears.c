#include "hears.h"

ResumePoint Main(struct QElement* element)
{
    Set_digits(number = number * 10 + Get_event());
    Set_value(Get_event() + Get_step());
    Set_source(Get_from());
    Set_same(Get_own());
    return RunIsDone();
}
