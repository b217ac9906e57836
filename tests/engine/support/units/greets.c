#include "unitfile/Network.h"
#include "greets.h"

static ResumePoint Called(struct QElement* element)
{
    if (IsStopped()) {
        Set_ends(++ended);
        Set_port(0);
        return RunIsDone();
    }
    Set_calls(++called);
    Disconnect(&caller);
    return AcceptFrom(door, -1, &caller, Called);
}

ResumePoint Main(struct QElement* element)
{
    called = 0;
    const int error = ListenAt(0, &door);
    if (error)
        return StopWith(error, 0);
    Set_port(PortOf(door));
    Print("listening");
    return AcceptFrom(door, -1, &caller, Called);
}
