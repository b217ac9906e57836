/* Clumps that call another unit, again and again, and the unit that they call. SubKQCallsTest.cpp has the data. */
#include "exec/CompiledCode.h"
#include "exec/dataspace/DSHeader.h"

struct Data { struct DSHeader* callee; int callClass, home; volatile int left, done, strayed; volatile int inside, total, broken; };
#define DATA ((struct Data*)gDataSpace->variableStore)

struct DSHeader* RT_ROUTINE(96, 0)(struct DSHeader*, struct QElement*, int, int);
int RT_ROUTINE(96, 1)(struct DSHeader*, struct QElement*, int);
int RT_ROUTINE(96, 2)(struct QElement*, struct KQEntryRec*);
struct QElement* RT_ROUTINE(96, 3)(struct KQEntryRec*);
int RT_ROUTINE(96, 4)(struct QElement*);
#define AcquireDSStaticProc RT_ROUTINE(96, 0)
#define ReleaseDSStaticProc RT_ROUTINE(96, 1)
#define KQEntrance RT_ROUTINE(96, 2)
#define KQExit RT_ROUTINE(96, 3)
#define RunOn RT_ROUTINE(96, 4)  /* the thread runs that element from now on; the index of its system */

/* The callee: nobody else may be inside between its two steps. */
static void Leave(void)
{
    DATA->total++;
    DATA->inside = 0;
}

static ResumePoint EndOfAcquired(struct QElement* element)
{
    struct QElement* caller = gDataSpace->entry.caller;
    Leave();
    return ReleaseDSStaticProc(gDataSpace, caller, DATA->callClass) ? 0 : caller->resumePoint;
}

static ResumePoint Acquired(struct QElement* element)
{
    DATA->broken += DATA->inside++ != 0;
    return EndOfAcquired;
}

static ResumePoint EndOfEntered(struct QElement* element)
{
    Leave();
    struct QElement* caller = KQExit(&gDataSpace->entry);
    return (unsigned)caller > 1 ? caller->resumePoint : 0;
}

ResumePoint Entered(struct QElement* element)
{
    DATA->broken += DATA->inside++ != 0;
    return EndOfEntered;
}

/* The callers. */
ResumePoint CallByAcquiring(struct QElement* element);
ResumePoint CallByEntering(struct QElement* element);

static int IsLast(struct QElement* element)
{
    DATA->strayed += RunOn(element) != DATA->home;
    DATA->done = --DATA->left == 0;
    return DATA->done;
}

static ResumePoint AfterAcquired(struct QElement* element) { return IsLast(element) ? 0 : CallByAcquiring; }
static ResumePoint AfterEntered(struct QElement* element) { return IsLast(element) ? 0 : CallByEntering; }

ResumePoint CallByAcquiring(struct QElement* element)
{
    element->resumePoint = CallByAcquiring;
    struct DSHeader* callee = AcquireDSStaticProc(DATA->callee, element, 0, DATA->callClass);
    if ((unsigned)callee == 2)
        return CallByAcquiring;
    if ((unsigned)callee < 4)
        return 0;
    element->resumePoint = AfterAcquired;
    RunOn(&callee->entry.callee);
    return Acquired;
}

ResumePoint CallByEntering(struct QElement* element)
{
    element->resumePoint = AfterEntered;
    return KQEntrance(element, &DATA->callee->entry) ? DATA->callee->entryAddress : 0;
}
