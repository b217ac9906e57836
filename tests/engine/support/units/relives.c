#include "unitfile/Queues.h"
#include "relives.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }
static ResumePoint Wait(struct QElement* element)
{
    Set_begun(runs);
    return IsStopped() ? Call_Sum(1, 2, End) : WaitFor(0, 1000, Wait);
}

ResumePoint Main(struct QElement* element)
{
    runs++;
    Set_stale(CallError() || !QueueTimeIsUp(0));
    queue = NewQueue(TypeOf_runs, -1);
    return Enqueue(queue, &runs, 0, 0, Wait, Wait);
}
