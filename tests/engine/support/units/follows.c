/*
 * Follows a notifier and checks that its numbers grow in size; a negative one is the last. Listen
 * waits and Heard judges, in turn, until End reports the last number and the mistakes.
 */
#include "unitfile/Queues.h"
#include "follows.h"

static struct QueueWait* Wait(void) { return (struct QueueWait*)wait; }

static ResumePoint End(void)
{
    DisposeQueueWait(Wait());
    Set_last(-news);
    Set_wrong(mistakes);
    return RunIsDone();
}

static ResumePoint Heard(struct QElement* element);
static ResumePoint Listen(void)
{
    /* A nonzero answer skips the wait and goes straight to Heard. */
    if (RTSetCleanupProc(FireOccurHdlr, (void*)Wait()->waiter, kWhenClumpIsStopped))
        return Heard;
    /* Set before the wait, since the clump needs it when it is resumed. */
    gElement->resumePoint = Heard;
    const int answer = NotifierWait(gElement, Get_notifier(), &news, -1, Wait(), 1, 0, &seen);
    return answer ? Wait()->error = answer, Heard : 0;
}

static ResumePoint Heard(struct QElement* element)
{
    if (IsStopped() || Wait()->unsatisfied)
        return End();
    if (Wait()->sequence)  /* the clump has waited; if it hasn't, the engine has noted the number */
        seen = Wait()->sequence;
    /* After 4, another 4 is a mistake, while 5 or -5 is right. */
    mistakes += (news < 0 ? -news : news) <= before;
    before = news;
    return news < 0 ? End() : Listen();
}

ResumePoint Main(struct QElement* element)
{
    news = before = mistakes = seen = 0;
    wait = (unsigned)NewQueueWait(NotifierTimeout);
    return wait ? Listen() : StopWith(kNoMemory, 0);
}
