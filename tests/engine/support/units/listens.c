/*
 * Runs an event structure with a timeout case and a value case. Look is the loop: it handles a
 * pending event, or waits and comes back through Waited. The phase leads from counting values of
 * the first event, through unregistering it and a timeout, to one last value of the second event.
 * Once the table is made, the ways out lead through End, which gives it back.
 */
#include "Events.h"  /* before the names of this unit's data */
#include "listens.h"

enum { kTimeoutCase = 1, kEventCase = 2 };
enum { kCounts, kUnregistered, kWaitsForLast };

static ResumePoint Look(struct QElement* element);

static struct EventNode Node(void)
{
    struct EventNode node = {signal, (struct EventCases**)table, {0, 0, 0}, 0, 0};
    return node;
}

static ResumePoint End(void)
{
    struct EventNode node = Node();
    EventNodeRTInit(0, &node, &queue, 0, 0);
    DSDisposeHandle((void*)table);
    return RunIsDone();
}

static ResumePoint Waited(struct QElement* element)
{
    /* Lets Look go on once without a pending event, which is how the timeout case is reached. */
    hasWaited = 1;
    return IsStopped() ? End() : Look(element);
}

/* After unregistering, a short wait is enough, as the timeout is what is wanted then. */
static ResumePoint Wait(void) { return WaitFor(waiter, phase == kUnregistered ? 20 : 60000, Waited); }

/* The two cases of the event structure. */
static ResumePoint TimedOut(void)
{
    /* The timeout makes the second event the one to wait for, and its first value ends the run. */
    phase = kWaitsForLast;
    Set_timeouts(++timedOut);
    const int error = WantEvent(&regs, &two, TypeOf_two, 0);
    Set_error(error);
    Set_second(two);
    return error ? End() : Wait();
}
static int IsLast(int value)
{
    if (phase == kUnregistered)
        return 0;  /* the event had been sent before */
    if (phase == kWaitsForLast) {
        Set_last(value);
        return 1;
    }
    Set_total(sum += value);
    /* With 3 wanted, the third value gives up the registration. Values that still arrive after
       that are left out of the sum. */
    if (++heard == Get_wanted()) {
        DynEventRegister(gDataSpace, regs, DynEventAllocRegInfo(1, 0, &regs), 0, 0);
        phase = kUnregistered;
    }
    return 0;
}

static ResumePoint Look(struct QElement* element)
{
    struct EventNode node = Node();
    struct EventWishes** info;
    void** event = 0;
    unsigned from = queue, type, source, flags, ref;
    DynEventCheckRegInfo(1, &regs, &observed, signal);
    const int key = GetPendingEventRTInfo(&from, 1, &regs, &info, &type, &source, &flags, &ref);
    /* Nothing is pending and no wait has passed yet, so wait first. After a wait, the code below
       decides between timeout and event. */
    if (!type && !hasWaited)
        return Wait();
    hasWaited = 0;
    const int found = GetEventRTData(gDataSpace, &node, from, &event, key, waiter);
    if (found == kTimeoutCase)
        return TimedOut();
    /* Neither case applies, so it waits again. */
    if (found != kEventCase)
        return Wait();
    /* The value is taken before the event is reported as done. */
    const int isLast = IsLast(*(int*)event[kEventValue]);
    EventNodeDoneProcessing(from, &node, 0, 0, 0, 0, 0, 0);
    return isLast ? End() : (ResumePoint)Look;
}

ResumePoint Main(struct QElement* element)
{
    struct EventCases** made = (struct EventCases**)DSNewHClr(kSizeOfTwoCases);
    if (!made)
        return StopWith(kNoMemory, 0);
    (*made)->count = 2;
    (*made)->cases[0].result = kTimeoutCase;
    (*made)->cases[0].type = kTimeoutEvent;
    (*made)->cases[0].flags = 1;
    (*made)->cases[1].result = kEventCase;
    (*made)->cases[1].source = kUserEvents;
    (*made)->cases[1].type = kValueEvent;
    (*made)->cases[1].key = 1;
    table = (unsigned)made;
    /* These outlive a run, so a new one must start them afresh. */
    heard = sum = timedOut = phase = hasWaited = 0;
    regs = observed = queue = 0;
    signal = NewOccurrence();
    waiter = NewWaiter(signal);
    struct EventNode node = Node();
    int error = waiter ? EventNodeRTInit(0, &node, &queue, 0, 1) : kNoMemory;
    one = UserEventCreate(gDataSpace->typeMap, TypeOf_number);
    two = UserEventCreate(gDataSpace->typeMap, TypeOf_number);
    /* The first error is kept, and an event that couldn't be made counts as lack of memory. */
    error = error ? error : one && two ? WantEvent(&regs, &one, TypeOf_one, 0) : kNoMemory;
    Set_error(error);
    Set_first(one);
    return error ? End() : (ResumePoint)Look;
}
