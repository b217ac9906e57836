#include "forsakes.h"

enum { kShort = 20, kLong = 3600000 };

static ResumePoint Save(struct QElement* element)
{
    if (!IsStopped())
        return 0;
    Set_saved(1);
    return ClumpIsDone(&running);
}
ResumePoint Other(struct QElement* element)
{
    Set_begun(++starts);
    if (Get_fails())
        return StopWith(7, 0);
    return WaitFor(0, Get_leaves() ? kShort : kLong, Save);
}

static ResumePoint End(struct QElement* element) { return Get_leaves() ? RunIsDone() : StopWith(7, 0); }
ResumePoint Main(struct QElement* element)
{
    running = 2;
    starts = 0;
    Set_begun(0);
    Set_saved(0);
    if (!Get_alone())
        Start_Other();
    return WaitFor(0, 2 * kShort, End);
}
