/*
 * Lets one clump send rising numbers over two notifiers in turn while another listens. Say sends
 * only when the notifier has a reader, so no number is overwritten unheard. Listen goes through
 * Wait and Heard, picking the notifier by the parity of the last number heard, and ends with a
 * wait on both at once. The two clumps share running, and HeardOne frees what Main allocated for
 * the listener.
 */
#include "announce.h"
#include "Queues.h"

static struct QueueWait* Listener(void) { return (struct QueueWait*)listener; }

static unsigned NewNotifier(void)
{
    unsigned notifier = 0;
    NotifierObtain(gElement, 0, gDataSpace->typeMap, TypeOf_number, 1, 0, &notifier, 0);
    return notifier;
}

static ResumePoint Say(struct QElement* element)
{
    const unsigned notifier = said % 2 ? odd : even;
    int readers = 0;
    NotifierStatus(gElement, notifier, 0, &readers, 0, -1, 0, 0);
    if (IsStopped())
        return ClumpIsDone(&running);
    /* Nobody is waiting yet, so the same step is tried again. */
    if (!readers)
        return Say;
    /* said starts at 0, so count + 1 numbers go out; the last one is meant for the wait on both
       notifiers. */
    const int isLast = said == Get_count();
    number = said + 1;
    if (NotifierSend(gElement, notifier, &number, gDataSpace->typeMap, TypeOf_number, 0))
        return Say;
    said++;
    return isLast ? ClumpIsDone(&running) : Say;
}

ResumePoint Main(struct QElement* element)
{
    even = NewNotifier();
    odd = NewNotifier();
    said = 0;
    running = 2;
    places = (unsigned)DSNewPClr(12);
    listener = (unsigned)NewQueueWait(NotifierTimeout);
    if (!even || !odd || !places || !listener) {
        DSDisposePtr((void*)places);
        DisposeQueueWait(Listener());
        return StopWith(kNoMemory, 0);
    }
    Start_Listen();
    return Say;
}

static ResumePoint Wait(void);

static ResumePoint HeardOne(struct QElement* element)
{
    if (HadNoMemory(Listener()) && !IsStopped())
        return Wait();
    NotifierSpecialTimeoutForMultiple(even, Listener()->occurrence);
    NotifierSpecialTimeoutForMultiple(odd, Listener()->occurrence);
    /* The last number goes out while said equals count, so the parity of count tells which
       notifier must have woken the listener. */
    Set_several(Listener()->key == (Get_count() % 2 ? odd : even));
    DisposeQueueWait(Listener());
    DSDisposePtr((void*)places);
    return ClumpIsDone(&running);
}

static ResumePoint Heard(struct QElement* element);

static ResumePoint Wait(void)
{
    Listener()->error = 0;
    if (RTSetCleanupProc(FireOccurHdlr, (void*)Listener()->waiter, kWhenClumpIsStopped))
        return HeardOne;
    const int heard = news;
    if (heard == Get_count()) {
        int* keys = (int*)places;
        /* The array starts with its length, so the keys themselves begin at keys + 1. */
        keys[0] = 2;
        keys[1] = (int)even;
        keys[2] = (int)odd;
        /* Set before the wait, because a wait that returns 0 ends this step and the clump goes on
           from resumePoint. Any other answer goes on at once with the error noted. */
        gElement->resumePoint = HeardOne;
        const int answer = NotifierWaitMany(gElement, (unsigned*)keys + 1, 2, -1, 0, -1, 0, Listener(), 1, 0, &places, 0);
        return answer ? Listener()->error = answer, HeardOne : 0;
    }
    gElement->resumePoint = Heard;
    const int answer = NotifierWait(gElement, heard % 2 ? odd : even, &news, -1, Listener(), 1, 0, &seen);
    return answer ? Listener()->error = answer, Heard : 0;
}

static ResumePoint Heard(struct QElement* element)
{
    if (IsStopped())
        return HeardOne(element);
    if (HadNoMemory(Listener()) || Listener()->unsatisfied)
        return Wait();
    seen = Listener()->sequence;
    Set_heard(news);
    return Wait();
}

ResumePoint Listen(struct QElement* element)
{
    news = seen = 0;
    return Wait();
}
