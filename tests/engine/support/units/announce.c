#include "announce.h"
#include "Queues.h"

int RT_ROUTINE(34, 2)(struct QElement*, void* name, DSTM* types, int type, int create, unsigned char* isNew, unsigned* notifier, void*);
int RT_ROUTINE(34, 4)(struct QElement*, unsigned notifier, void* name, int* readers, DSTM* types, int type, void* notification, void*);
int RT_ROUTINE(34, 5)(struct QElement*, unsigned notifier, void* notification, DSTM* types, int type, void*);
int RT_ROUTINE(34, 6)(struct QElement*, unsigned notifier, void* notification, int milliseconds, struct QueueWait*, int preview, int ignorePrevious,
                      unsigned* lastSeen);
int RT_ROUTINE(34, 10)(struct QElement*, const unsigned* notifiers, int count, int milliseconds, DSTM* types, int type, void* notifications,
                       struct QueueWait*, unsigned char ignorePrevious, unsigned* lastSeen, void* keys, void* refnums);
int RT_ROUTINE(34, 13)(struct QueueWait*);
int RT_ROUTINE(34, 14)(unsigned notifier, unsigned occurrence);

static struct QueueWait* Listener(void) { return (struct QueueWait*)listener; }

static unsigned NewNotifier(void)
{
    unsigned notifier = 0;
    RT_ROUTINE(34, 2)(gElement, 0, gDataSpace->typeMap, TypeOf_number, 1, 0, &notifier, 0);
    return notifier;
}

static ResumePoint Say(struct QElement* element)
{
    const unsigned notifier = said % 2 ? odd : even;
    int readers = 0;
    RT_ROUTINE(34, 4)(gElement, notifier, 0, &readers, 0, -1, 0, 0);
    if (IsStopped())
        return ClumpIsDone(&running);
    if (!readers)
        return Say;
    const int isLast = said == Get_count();
    number = said + 1;
    if (RT_ROUTINE(34, 5)(gElement, notifier, &number, gDataSpace->typeMap, TypeOf_number, 0))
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
    places = (unsigned)RT_ROUTINE(17, 3)(12);
    listener = (unsigned)NewQueueWait(RT_ROUTINE(34, 13));
    if (!even || !odd || !places || !listener) {
        RT_ROUTINE(17, 1)((void*)places);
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
    RT_ROUTINE(34, 14)(even, Listener()->occurrence);
    RT_ROUTINE(34, 14)(odd, Listener()->occurrence);
    Set_several(Listener()->key == (Get_count() % 2 ? odd : even));
    DisposeQueueWait(Listener());
    RT_ROUTINE(17, 1)((void*)places);
    return ClumpIsDone(&running);
}

static ResumePoint Heard(struct QElement* element);

static ResumePoint Wait(void)
{
    Listener()->error = 0;
    if (RT_ROUTINE(1, 48)(RT_ROUTINE(15, 6), Listener()->waiter, kWhenClumpIsStopped))
        return HeardOne;
    const int heard = news;
    if (heard == Get_count()) {
        int* keys = (int*)places;
        keys[0] = 2;
        keys[1] = (int)even;
        keys[2] = (int)odd;
        gElement->resumePoint = HeardOne;
        const int answer = RT_ROUTINE(34, 10)(gElement, (unsigned*)keys + 1, 2, -1, 0, -1, 0, Listener(), 1, 0, &places, 0);
        return answer ? Listener()->error = answer, HeardOne : 0;
    }
    gElement->resumePoint = Heard;
    const int answer = RT_ROUTINE(34, 6)(gElement, heard % 2 ? odd : even, &news, -1, Listener(), 1, 0, &seen);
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
