#include "unitfile/Network.h"
#include "overhears.h"

static ResumePoint End(struct QElement* element) { return ClumpIsDone(&running); }
static ResumePoint Hear(struct QElement* element)
{
    enum { kOthersWait = 57 };
    if (NetworkError() != kOthersWait) {
        Set_error(NetworkError());
        Set_length(TextLength(heard));
        return End(element);
    }
    for (int i = 0; i < 2000; i++)
        AddText(&heard, "not the line");
    SetText(&said, "the line\n");
    return WriteTo(server, -1, said, End);
}
ResumePoint Other(struct QElement* element) { return ReadLineFrom(caller, -1, &heard, Hear); }

static ResumePoint Both(struct QElement* element)
{
    running = 2;
    Start_Other();
    return Other(element);
}
static ResumePoint Accept(struct QElement* element) { return AcceptFrom(door, -1, &caller, Both); }
ResumePoint Main(struct QElement* element)
{
    ListenAt(0, &door);
    return ConnectTo("127.0.0.1", PortOf(door), -1, &server, Accept);
}
