#include "unitfile/Network.h"
#include "deserts.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }
ResumePoint Dial(struct QElement* element) { return ConnectTo("127.0.0.1", Get_port(), kForEver, &server, End); }
ResumePoint Main(struct QElement* element)
{
    Start_Dial();
    return WaitFor(0, 5, End);
}
