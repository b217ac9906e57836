#include "unitfile/Network.h"
#include "rejoins.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }
ResumePoint Main(struct QElement* element)
{
    Set_ready(1);
    return IsStopped() ? ConnectTo("127.0.0.1", Get_port(), kForEver, &server, End) : WaitFor(0, kForEver, Main);
}
