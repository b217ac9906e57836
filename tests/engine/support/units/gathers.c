#include "gathers.h"

enum { kGuests = 3, kFirstClump = 4 };

struct Guest {
    unsigned waiter;
    int turns;
};

static struct Guest* Self(void) { return (struct Guest*)guests + (gElement->index - kFirstClump); }

static ResumePoint Stay(struct QElement* element);

static ResumePoint Come(void)
{
    if (IsStopped() || Self()->turns == Get_rounds())
        return ClumpIsDone(&running);
    if (__atomic_add_fetch(&arrived, 1, __ATOMIC_ACQ_REL) % kGuests == 0) {
        Set_met(__atomic_add_fetch(&meetings, 1, __ATOMIC_ACQ_REL));
        SetOccurrence(gate);
    }
    return Stay;
}

static ResumePoint Stay(struct QElement* element)
{
    if (IsStopped())
        return ClumpIsDone(&running);
    if (Self()->turns == __atomic_load_n(&meetings, __ATOMIC_ACQUIRE))
        return WaitFor(Self()->waiter, -1, Stay);
    Self()->turns++;
    return Come();
}

static ResumePoint Begin(void)
{
    Self()->turns = 0;
    Self()->waiter = NewWaiter(gate);
    return Self()->waiter ? Come() : StopWith(kNoMemory, 0);
}

ResumePoint Second(struct QElement* element) { return Begin(); }
ResumePoint Third(struct QElement* element) { return Begin(); }

ResumePoint Main(struct QElement* element)
{
    arrived = meetings = 0;
    Set_met(0);
    running = kGuests;
    gate = NewOccurrence();
    guests = (unsigned)DSNewPClr(kGuests * sizeof(struct Guest));
    if (!gate || !guests) {
        DSDisposePtr((void*)guests);
        return StopWith(kNoMemory, 0);
    }
    RTSetCleanupProc(DSDisposePtr, (void*)guests, kWhenRunEnds);
    Start_Second();
    Start_Third();
    return Begin();
}
