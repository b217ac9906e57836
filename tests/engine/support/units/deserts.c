/*
 * Starts a clump that connects to a port, and counts the times when it runs without having been
 * started.
 */
#include "unitfile/Network.h"
#include "deserts.h"

static ResumePoint Connected(struct QElement* element) { return 0; }
ResumePoint Dial(struct QElement* element)
{
    count += !isStarted;
    hasBegun = 1;
    return ConnectTo("127.0.0.1", Get_port(), kForEver, &server, Connected);
}

static ResumePoint End(struct QElement* element)
{
    /* The clump must have begun, or clearing isStarted would make it a stray. */
    if (!hasBegun)
        return WaitFor(0, 1, End);
    isStarted = 0;
    Set_strays(count);
    return RunIsDone();
}
static ResumePoint Begin(struct QElement* element)
{
    hasBegun = 0;
    /* Set before the start, as Dial reads it at once. */
    isStarted = 1;
    Start_Dial();
    return WaitFor(0, 2, End);
}
ResumePoint Main(struct QElement* element) { return WaitFor(0, 2, Begin); }
