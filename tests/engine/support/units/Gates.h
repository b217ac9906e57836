/* Units that wait at a gate until the test opens it, and count how often they went through. A gate is a word in the test's memory:
   also who is called gets it from its caller. The unit says which counter it has, as two files with one name differ by that. */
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
