/*
 * Starts a short wait, then keeps busy for 300 milliseconds before handing that wait back.
 */
#include "lingers.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

ResumePoint Main(struct QElement* element)
{
    Set_left(0);
    pause = NewWaiter(0);
    ResumePoint next = WaitFor(pause, 1, End);
    for (const unsigned since = MilliSecs(); MilliSecs() - since < 300;) {
    }
    Set_left(1);
    return next;
}
