/*
 * Sends a line to a server on this machine, and outputs the answer and the network error. After a
 * failed step the rest is skipped, but End still disconnects.
 */
#include "unitfile/Network.h"
#include "dials.h"

static ResumePoint End(struct QElement* element)
{
    Set_error(NetworkError());
    Set_answer(heard);
    /* The output has taken over the text, so the next run must not write into it. */
    heard = 0;
    Disconnect(&server);
    return RunIsDone();
}
static int Limit(void) { return Get_limit() < 0 ? kForEver : Get_limit(); }
static ResumePoint Hear(struct QElement* element) { return NetworkError() ? End(element) : ReadLineFrom(server, Limit(), &heard, End); }
static ResumePoint Say(struct QElement* element) { return NetworkError() ? End(element) : WriteTo(server, Limit(), said, Hear); }

ResumePoint Main(struct QElement* element)
{
    SetText(&said, "");
    AddBytes(&said, TextStart(Get_line()), TextLength(Get_line()));
    AddText(&said, "\r\n");
    return ConnectTo("127.0.0.1", Get_port(), Limit(), &server, Say);
}
