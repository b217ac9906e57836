#include "trots.h"

int ToPanel_speed(struct DSHeader* dataSpace, int* value) { return 0; }
int FromPanel_speed(struct DSHeader* dataSpace, int* value)
{
    if (*value)
        RealWait(0, MilliSecs() + 100, MilliSecs(), 0);
    *value *= 2;
    return 0;
}

static ResumePoint ReadFirst(struct QElement* element)
{
    const int speed = Get_speed();
    if (!speed && !IsStopped())
        return WaitFor(0, 1, ReadFirst);
    Set_first(speed);
    return ClumpIsDone(&running);
}
static ResumePoint ReadSecond(struct QElement* element)
{
    const int speed = Get_speed();
    if (!speed && !IsStopped())
        return WaitFor(0, 1, ReadSecond);
    Set_second(speed);
    return ClumpIsDone(&running);
}
ResumePoint Other(struct QElement* element)
{
    Set_state(1);
    return ReadSecond;
}

ResumePoint Main(struct QElement* element)
{
    running = 2;
    Start_Other();
    return ReadFirst;
}
