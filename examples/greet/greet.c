#include "unitfile/Network.h"

#include "greet.h"

static ResumePoint Answer(struct QElement* element);

static ResumePoint Hear(struct QElement* element) { return ReadLineFrom(caller, IsStopped() ? 0 : 60000, &name, Answer); }

static ResumePoint TakeNextCaller(void)
{
    Disconnect(&caller);
    return IsStopped() ? RunIsDone() : AcceptFrom(door, kForEver, &caller, Hear);
}

static ResumePoint Answered(struct QElement* element) { return NetworkError() ? TakeNextCaller() : Hear(element); }

/* Who has said a name before the program is stopped still gets an answer. More than a hundred are too many: the program has to end. */
static ResumePoint Answer(struct QElement* element)
{
    late = IsStopped() ? late + 1 : 0;
    if (NetworkError() || late > 100)
        return TakeNextCaller();  /* he has gone, or was silent for a minute */
    SetText(&answer, "");
    AddValue(&answer, "Hello %s!\n", name);
    return WriteTo(caller, 5000, answer, Answered);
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
