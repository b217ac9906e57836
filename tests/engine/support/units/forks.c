/*
 * Measures how long stopped clumps keep waiting for room in full queues. Main fills first; then it
 * and Send both block there, as nothing here takes from that queue, until stopping ends their
 * waits. After that both make five sends to second, while Take empties it and finally reports how
 * many waits ended too soon.
 */
#include "unitfile/Queues.h"
#include "forks.h"

/* A stopped clump waits at least 0.8 s for room. */
enum { kJam = 750, kCount = 5 };
static int hasty;
/* Counts a wait that timed out in less than 750 ms; a send that found room adds nothing. */
static void NoteSent(unsigned since) { hasty += QueueTimeIsUp(0) && MilliSecs() - since < kJam; }

static ResumePoint MineSent(struct QElement* element);
static ResumePoint SendMine(struct QElement* element)
{
    mineSince = MilliSecs();
    return Enqueue(second, &mine, kForEver, 0, 0, MineSent);
}
static ResumePoint MineSent(struct QElement* element)
{
    NoteSent(mineSince);
    /* 0 names no next step; ending the run is left to Taken. */
    return ++mine < kCount ? SendMine(element) : 0;
}

static ResumePoint TheirsSent(struct QElement* element);
static ResumePoint SendTheirs(struct QElement* element)
{
    theirsSince = MilliSecs();
    return Enqueue(second, &theirs, kForEver, 0, 0, TheirsSent);
}
static ResumePoint TheirsSent(struct QElement* element)
{
    NoteSent(theirsSince);
    return ++theirs < kCount ? SendTheirs(element) : 0;
}
ResumePoint Send(struct QElement* element) { return Enqueue(first, &theirs, kForEver, 0, 0, SendTheirs); }

static ResumePoint Taken(struct QElement* element)
{
    /* Goes on until a read times out with both senders through, so that hasty is complete when it
       is reported. */
    if (!QueueTimeIsUp(0) || mine < kCount || theirs < kCount)
        return WaitFor(0, 5, Take);
    Set_early(hasty);
    return RunIsDone();
}
ResumePoint Take(struct QElement* element) { return Dequeue(second, &heard, kForEver, 0, Taken); }

static ResumePoint IsFull(struct QElement* element)
{
    Start_Send();
    Start_Take();
    Set_ready(1);
    return Enqueue(first, &mine, kForEver, 0, 0, SendMine);
}
ResumePoint Main(struct QElement* element)
{
    /* Stays at -1 unless Taken gets to report. */
    Set_early(-1);
    mine = theirs = hasty = 0;
    first = NewQueue(TypeOf_mine, 1);
    second = NewQueue(TypeOf_mine, 1);
    return Enqueue(first, &mine, 0, 0, 0, IsFull);
}
