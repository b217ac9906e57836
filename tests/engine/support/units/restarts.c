#include "unitfile/Network.h"
#include "unitfile/Queues.h"
#include "unitfile/References.h"
#include "restarts.h"

static ResumePoint Look(struct QElement* element)
{
    if (IsStopped() || ends == 3) {
        Set_begun(begins);
        Set_ended(ends);
        Set_stale(stales);
        return RunIsDone();
    }
    if (started == ends) {
        started++;
        Start_Other();
    }
    return WaitFor(pause, 1, Look);
}

ResumePoint Main(struct QElement* element)
{
    started = begins = ends = stales = 0;
    queue = NewQueue(TypeOf_begins, -1);
    pause = NewWaiter(0);
    other = 0;
    return Look(element);
}

static ResumePoint End(struct QElement* element)
{
    ends++;
    return 0;
}

/* All three calls leave a result that isn't the one before the first call. */
static ResumePoint Opened(struct QElement* element) { return Enqueue(queue, &begins, 0, 0, End, End); }
static ResumePoint Heard(struct QElement* element) { return OpenUnit(file, tool, Opened); }
static ResumePoint Hear(struct QElement* element) { return ReadLineFrom(never, 0, &line, Heard); }

ResumePoint Other(struct QElement* element)
{
    begins++;
    stales += NetworkError() || ReferenceError() || !QueueTimeIsUp(0);
    Start_Other();  /* does nothing, as the clump runs */
    if (!other)
        other = NewWaiter(0);
    return WaitFor(other, 1, Hear);
}
