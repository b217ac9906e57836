#include "passes.h"

static ResumePoint SecondDone(struct QElement* element)
{
    Set_longer(Second_longer);
    *Place_places() *= 2;
    Set_higher(*Place_places());
    return RunIsDone();
}
static ResumePoint FirstDone(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Second(Place_call(), SecondDone); }
ResumePoint Main(struct QElement* element) { return Call_First(Get_next(), Place_call(), FirstDone); }
