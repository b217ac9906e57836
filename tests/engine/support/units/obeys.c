#include "obeys.h"

static ResumePoint Turn(struct QElement* element)
{
    struct LStr **now = Get_word(), **copy = 0;
    if (now && !FlatHandleResize(1, sizeof(struct LStr), &copy, (*now)->cnt, 1))
        memcpy(*copy, *now, sizeof(struct LStr) + (*now)->cnt);
    Set_shown(Get_level());
    Set_said(copy);
    return Get_stop() || IsStopped() ? RunIsDone() : WaitFor(pause, 1, Turn);
}

ResumePoint Main(struct QElement* element)
{
    pause = NewWaiter(0);
    return Turn(element);
}
