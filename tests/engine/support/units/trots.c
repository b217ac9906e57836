#include "trots.h"

int ToPanel_speed(struct DSHeader* dataSpace, int* value) { return 0; }
int FromPanel_speed(struct DSHeader* dataSpace, int* value)
{
    const int isFirst = *value && !__atomic_exchange_n(&isTaken, 1, __ATOMIC_SEQ_CST);
    while (isFirst && !__atomic_load_n(&isRead, __ATOMIC_SEQ_CST) && !IsStopped())
        RealWait(0, MilliSecs() + 1, MilliSecs(), 0);
    *value += Get_speed();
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
ResumePoint Other(struct QElement* element)
{
    if (!__atomic_load_n(&isTaken, __ATOMIC_SEQ_CST) && !IsStopped())
        return WaitFor(0, 1, Other);
    Set_second(Get_speed());
    __atomic_store_n(&isRead, 1, __ATOMIC_SEQ_CST);
    return ClumpIsDone(&running);
}

ResumePoint Main(struct QElement* element)
{
    running = 2;
    isTaken = isRead = 0;
    Start_Other();
    Set_state(1);
    return ReadFirst(element);
}
