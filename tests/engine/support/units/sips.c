/*
 * Connects to a port of this machine and reads as the plan says, one letter for each read: l reads
 * a line, and a digit reads that many bytes. Read and Heard take turns until the plan is used up,
 * and Heard adds the error and the text of each read to all, such as "0:abc|".
 */
#include "unitfile/Network.h"
#include "sips.h"

static ResumePoint Heard(struct QElement* element);
static ResumePoint Read(struct QElement* element)
{
    /* The first read waits without a limit, as step is still 0. Later ones do so only if limit is
       negative. */
    const int limit = step && Get_limit() >= 0 ? Get_limit() : kForEver;
    if (step == TextLength(Get_plan())) {
        Disconnect(&server);
        Set_heard(all);
        return RunIsDone();
    }
    const char next = (*Get_plan())->str[step++];
    return next == 'l' ? ReadLineFrom(server, limit, &part, Heard) : ReadBytesFrom(server, limit, next - '0', &part, Heard);
}
static ResumePoint Heard(struct QElement* element)
{
    error = NetworkError();
    AddValue(&all, "%d:", error);
    AddText(&all, part);
    AddText(&all, "|");
    return Read(element);
}

ResumePoint Main(struct QElement* element)
{
    step = 0;
    SetText(&all, "");
    return ConnectTo("127.0.0.1", Get_port(), kForEver, &server, Read);
}
