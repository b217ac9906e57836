#include "unitfile/Network.h"
#include "orates.h"

static ResumePoint Await(struct QElement* element);

static ResumePoint Sent(struct QElement* element)
{
    Disconnect(&caller);
    return Await(element);
}
static ResumePoint Send(struct QElement* element) { return NetworkError() ? RunIsDone() : WriteTo(caller, kForEver, Get_word(), Sent); }
static ResumePoint Await(struct QElement* element) { return AcceptFrom(door, kForEver, &caller, Send); }

ResumePoint Other(struct QElement* element)
{
    Set_length(Get_word() ? (*Get_word())->cnt : 0);
    return IsStopped() ? 0 : WaitFor(0, 1, Other);
}

ResumePoint Main(struct QElement* element)
{
    const int error = ListenAt(0, &door);
    if (error)
        return StopWith(error, 0);
    Set_port(PortOf(door));
    Start_Other();
    return Await(element);
}
