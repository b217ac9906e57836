#include "wakes.h"

struct Gate {
    struct QElement* clump;
    volatile int isReached, isOpen, isLeft;
};

static int WakeAndStay(void* argument)
{
    struct Gate* gate = argument;
    EnQRunQ(gate->clump);
    gate->isReached = 1;
    while (!gate->isOpen) {
    }
    gate->isLeft = 1;
    return 0;
}

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

ResumePoint Main(struct QElement* element)
{
    struct Gate* gate = (struct Gate*)Get_gate();
    const unsigned signal = AllocOccur(), waiter = AllocOccurHdlr(signal, WakeAndStay, gate);
    RTSetCleanupProc(DeallocOccur, (void*)signal, kWhenRunEnds);
    RTSetCleanupProc(DeallocOccurHdlr, (void*)waiter, kWhenRunEnds);
    gate->clump = gElement;
    gElement->resumePoint = End;
    OnOccurrenceWithTimeoutForExec(waiter, 0, 1, gElement);
    return 0;
}
