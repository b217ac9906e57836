#include "passes.h"

static ResumePoint SecondDone(struct QElement* element)
{
    Set_longer(Second_longer);
    *Place_level() *= 2;
    Set_higher(*Place_level());
    return RunIsDone();
}
static ResumePoint FirstDone(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Second(Place_list(), SecondDone); }
ResumePoint Main(struct QElement* element) { return Call_First(Get_amount(), Place_list(), FirstDone); }
