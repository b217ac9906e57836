#include "unitfile/Network.h"
#include "unitfile/Queues.h"
#include "unitfile/References.h"
#include "restarts.h"

enum { kStarts = 50 };

static ResumePoint End(struct QElement* element)
{
    if (ends < kStarts && !IsStopped())
        return WaitFor(pause, 1, End);
    Set_begun(begins);
    Set_ended(ends);
    Set_stale(stales);
    return RunIsDone();
}
/* The other clump has put its value into the queue, but its last function may still have to wait for its turn. */
static ResumePoint StartNext(struct QElement* element)
{
    if (started == kStarts || IsStopped())
        return End(element);
    started++;
    Start_Other();
    return Dequeue(queue, &heard, kForEver, 0, StartNext);
}

ResumePoint Main(struct QElement* element)
{
    started = begins = ends = stales = 0;
    queue = NewQueue(TypeOf_begins, -1);
    pause = NewWaiter(0);
    other = 0;
    return StartNext(element);
}

static ResumePoint Sent(struct QElement* element)
{
    ends++;
    return 0;
}

/* All three calls leave a result that isn't the one before the first call. */
static ResumePoint Opened(struct QElement* element) { return Enqueue(queue, &begins, 0, 0, Sent, Sent); }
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
