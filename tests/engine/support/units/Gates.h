/* Units that wait at a gate until the test opens it, and count how often they went through. The gate is in the test's memory, and callers
   pass its address to their callees. Each unit counts from a number of its own, by which two files of the same name can be told apart. */
#pragma once

struct Gate { volatile int isOpen, isReached; };
#define GATE ((struct Gate*)Get_gate())

static ResumePoint WaitAtGate(struct QElement* element)
{
    const int isStopped = IsStopped();
    if (!isStopped && !GATE->isOpen)
        return WaitFor(pause, 1, WaitAtGate);
    if (!isStopped)
        Set_turns(COUNTS_FROM + ++runs);
    GATE->isReached = 0;
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    pause = NewWaiter(0);
    GATE->isReached = 1;
    return WaitAtGate(element);
}
