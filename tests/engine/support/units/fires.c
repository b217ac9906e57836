/*
 * Posts 1, 2, 3 and so on as user events, with a wait between them, until the count is reached, a
 * post fails or the run is stopped.
 */
#include "Events.h"  /* before the names of this unit's data */
#include "fires.h"

static ResumePoint Send(struct QElement* element)
{
    value++;
    const int error = UserEventPost(0, Get_event(), gDataSpace->typeMap, TypeOf_value, &value, 0);
    /* A failed post doesn't count: if 4 fails, 3 were sent. */
    Set_sent(error ? value - 1 : value);
    Set_error(error);
    return error || value == Get_count() || IsStopped() ? RunIsDone() : WaitFor(pause, 1, Send);
}

ResumePoint Main(struct QElement* element)
{
    value = 0;
    pause = NewWaiter(0);
    return Send;
}
