#include "towers.h"

static ResumePoint End(struct QElement* element)
{
    Set_first(Left_signal);
    Set_second(Right_signal);
    return RunIsDone();
}
static ResumePoint CallRight(struct QElement* element) { return Call_Right(2, Get_ends(), End); }

ResumePoint Main(struct QElement* element) { return Call_Left(1, Get_ends(), CallRight); }
