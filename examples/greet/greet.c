#include "unitfile/Network.h"
#include "greet.h"

static ResumePoint Answer(struct QElement* element);

static ResumePoint Hear(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    if (!NetworkError())
        return ReadLineFrom(caller, 60000, &name, Answer);
    Disconnect(&caller);  /* he has gone, or was silent for a minute */
    return AcceptFrom(door, kForEver, &caller, Hear);
}

static ResumePoint Answer(struct QElement* element)
{
    if (IsStopped() || NetworkError())
        return Hear(element);
    SetText(&answer, "");
    AddValue(&answer, "Hello %s!\n", name);
    return WriteTo(caller, 5000, answer, Hear);
}

ResumePoint Greet(struct QElement* element)
{
    const int error = ListenAt(Get_port(), &door);
    if (error)
        return StopWith(error, 0);
    Set_open(PortOf(door));
    Print("Call me at port %d", PortOf(door));
    return AcceptFrom(door, kForEver, &caller, Hear);
}
