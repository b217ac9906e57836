/*
 * Waits for a signal and tells whether it came in time.
 */
#include "recalls.h"

static ResumePoint Heard(struct QElement* element)
{
    Set_heard(!TimeIsUp(ear));
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    ear = NewWaiter(Get_signal());
    return WaitFor(ear, 20, Heard);
}
