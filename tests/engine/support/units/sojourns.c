/*
 * Blink sets ready about every 5 ms and never ends by itself. Main starts it, waits for an hour,
 * and checks that a stop has cut this short.
 */
#include "Checks.h"
#include "sojourns.h"

ResumePoint Blink(struct QElement* element)
{
    Set_ready(1);
    due = MilliSecs() + 5;
    return RealWait(gElement->runner, due, MilliSecs(), 0) ? Blink : WaitFor(0, due - MilliSecs(), Blink);
}

ResumePoint Main(struct QElement* element)
{
    Start_Blink();
    RealWait(gElement->runner, MilliSecs() + 3600000, MilliSecs(), 0);
    CHECK(IsStopped());
    return ChecksAreDone();
}
