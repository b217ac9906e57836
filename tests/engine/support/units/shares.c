#include "shares.h"
#include "Instruments.h"

static ResumePoint Take(struct QElement* element);

static int IsFirst(void) { return gElement->index == kQEFirstClump; }
static ResumePoint End(void)
{
    if (__atomic_sub_fetch(&running, 1, __ATOMIC_ACQ_REL))
        return 0;
    Set_together(both);
    Set_turns(taken);
    return RunIsDone();
}
static int Access(int fn)
{
    unsigned refnum = device;
    int status;
    return VisaAccess(&refnum, gElement, fn, 0, &status);
}

static ResumePoint GiveBack(struct QElement* element)
{
    __atomic_sub_fetch(&inside, 1, __ATOMIC_ACQ_REL);
    Access(kRelease);
    int* rounds = IsFirst() ? &left : &right;
    return --*rounds && !IsStopped() ? Take : End();
}

/* A clump that is woken doesn't have the instrument yet: it asks again. */
static ResumePoint Take(struct QElement* element)
{
    gElement->resumePoint = Take;
    if (Access(kAcquire) == kQueued)
        return 0;
    if (__atomic_fetch_add(&inside, 1, __ATOMIC_ACQ_REL))
        both++;
    taken++;
    return WaitFor(IsFirst() ? first : second, 1, GiveBack);
}

ResumePoint Main(struct QElement* element)
{
    unsigned refnum = 0;
    FindRefObj(NameIn(Get_resource()), &refnum, gDataSpace->typeMap, TypeOf_device);
    device = refnum;
    inside = both = taken = 0;
    left = right = Get_rounds();
    running = 2;
    first = NewWaiter(0);
    Start_Other();
    return Take;
}

ResumePoint Other(struct QElement* element)
{
    second = NewWaiter(0);
    return Take;
}
