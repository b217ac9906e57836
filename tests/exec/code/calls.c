/* Clumps that call another unit again and again, and the unit that they call. SubKQCallsTest.cpp has their data. */
#include "exec/CompiledCode.h"
#include "exec/dataspace/DSHeader.h"

/* Callers and callees share this layout. DATA follows gDataSpace, so the same field name means
   another unit's data once the thread runs on the callee. */
struct Data { struct DSHeader* callee; void* call; int callClass, home; volatile int left, done, strayed; volatile int inside, total, broken; };
#define DATA ((struct Data*)gDataSpace->variableStore)

struct DSHeader* RT_ROUTINE(96, 0)(struct DSHeader*, struct QElement*, int, int);
int RT_ROUTINE(96, 1)(struct DSHeader*, struct QElement*, int);
int RT_ROUTINE(96, 2)(struct QElement*, struct KQEntryRec*);
struct QElement* RT_ROUTINE(96, 3)(struct KQEntryRec*);
int RT_ROUTINE(96, 4)(struct QElement*);
int RT_ROUTINE(96, 5)(struct QElement*, struct KQEntryRec*);
struct QElement* RT_ROUTINE(96, 6)(struct KQEntryRec*);
#define AcquireDSStaticProc RT_ROUTINE(96, 0)
#define ReleaseDSStaticProc RT_ROUTINE(96, 1)
#define KQEntrance RT_ROUTINE(96, 2)
#define KQExit RT_ROUTINE(96, 3)
#define RunOn RT_ROUTINE(96, 4)  /* makes the thread run that element; returns the index of the element's system */
#define SubrKQEntrance RT_ROUTINE(96, 5)
#define SubrKQExit RT_ROUTINE(96, 6)

/* The callee. Only one caller at a time may be between its two steps. */
static void Leave(void)
{
    DATA->total++;
    DATA->inside = 0;
}

static ResumePoint EndOfAcquired(struct QElement* element)
{
    /* Read before the release, after which another caller may take the entry. Leave comes first
       for the same reason. */
    struct QElement* caller = gDataSpace->entry.caller;
    Leave();
    return ReleaseDSStaticProc(gDataSpace, caller, DATA->callClass) ? 0 : caller->resumePoint;
}

static ResumePoint Acquired(struct QElement* element)
{
    /* Adds 1 if another caller is still between the two steps. Returning the second step instead
       of calling it gives others a chance to get in between. */
    DATA->broken += DATA->inside++ != 0;
    return EndOfAcquired;
}

static ResumePoint EndOfEntered(struct QElement* element)
{
    Leave();
    struct QElement* caller = KQExit(&gDataSpace->entry);
    /* 0 and 1 aren't elements, so there is no caller to go on with. */
    return (unsigned)caller > 1 ? caller->resumePoint : 0;
}

ResumePoint Entered(struct QElement* element)
{
    DATA->broken += DATA->inside++ != 0;
    return EndOfEntered;
}

static ResumePoint EndOfSubroutine(struct QElement* element)
{
    Leave();
    return SubrKQExit(&gDataSpace->entry)->resumePoint;
}

static ResumePoint Subroutine(struct QElement* element)
{
    DATA->broken += DATA->inside++ != 0;
    return EndOfSubroutine;
}

/* A unit that is called from outside. It sets the second parameter to the first one plus 1. */
ResumePoint EntryFromOutside(struct QElement* element)
{
    return KQEntrance(element, &gDataSpace->entry) ? gDataSpace->entryAddress : 0;
}

ResumePoint AddOne(struct QElement* element)
{
    /* The parameters lie directly behind the header of the table. */
    struct KQParam* params = (struct KQParam*)((struct KQParamTable*)gDataSpace->entry.caller->paramTable + 1);
    DATA->broken += DATA->inside++ != 0;
    *(int*)params[1].value = *(int*)params[0].value + 1;
    return EndOfEntered;
}

/* The callers */
static ResumePoint AfterCall(struct QElement* element)
{
    /* Brings the thread back to the caller and counts a return on another system than home. */
    DATA->strayed += RunOn(element) != DATA->home;
    /* left must start at 1 or more. From 2, the first return leaves 1 and calls again; the second
       reaches 0 and sets done. */
    DATA->done = --DATA->left == 0;
    return DATA->done ? 0 : DATA->call;
}

ResumePoint CallByAcquiring(struct QElement* element)
{
    /* If the clump has to wait, it resumes here and tries again. */
    element->resumePoint = CallByAcquiring;
    struct DSHeader* callee = AcquireDSStaticProc(DATA->callee, element, 0, DATA->callClass);
    /* 2 means try again at once, the other values below 4 mean stop for now, and anything else is
       the header of the callee. */
    if ((unsigned)callee == 2)
        return CallByAcquiring;
    if ((unsigned)callee < 4)
        return 0;
    /* Must be set before the callee runs, because EndOfAcquired returns to this point. */
    element->resumePoint = AfterCall;
    RunOn(&callee->entry.callee);
    return Acquired;
}

ResumePoint CallByEntering(struct QElement* element)
{
    /* Set before the entrance, since EndOfEntered reads it from the caller. */
    element->resumePoint = AfterCall;
    return KQEntrance(element, &DATA->callee->entry) ? DATA->callee->entryAddress : 0;
}

ResumePoint CallSubroutine(struct QElement* element)
{
    element->resumePoint = AfterCall;
    /* An entrance that fails is tried again from the start, without waiting. */
    return SubrKQEntrance(element, &DATA->callee->entry) ? Subroutine : CallSubroutine;
}
