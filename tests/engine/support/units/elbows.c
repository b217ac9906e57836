/*
 * Lets one clump refill a queue over and over, while another offers elements to it until an offer
 * runs out of time. Only then is the unit ready, and it turns to reading without a time limit.
 */
#include "unitfile/Queues.h"
#include "elbows.h"

/* Makes room, and takes it before the clump that has waited for it. */
ResumePoint Elbow(struct QElement* element)
{
    unsigned char isFull;
    QueueFlush(gElement, queue, 0, -1, 0, 0);
    QueueLossyEnqueue(gElement, queue, &theirs, &isFull, 0);
    return WaitFor(0, 1, Elbow);
}

static ResumePoint Heard(struct QElement* element) { return QueueTimeIsUp(0) ? RunIsDone() : Dequeue(queue, &mine, kForEver, 0, Heard); }
static ResumePoint Offered(struct QElement* element)
{
    if (!QueueTimeIsUp(0))
        return Enqueue(queue, &mine, 50, 0, 0, Offered);
    Set_ready(1);
    return Dequeue(queue, &mine, kForEver, 0, Heard);
}
ResumePoint Main(struct QElement* element)
{
    /* With room for one, a single element makes it full. */
    queue = NewQueue(TypeOf_mine, 1);
    Start_Elbow();
    return Enqueue(queue, &mine, 50, 0, 0, Offered);
}
