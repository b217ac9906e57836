#include "consoles.h"

ResumePoint Main(struct QElement* element)
{
    const int isAlone = ErrorOutOccurred(gDataSpace, gElement, 0, 5, 0, 0, 0);  /* no unit handles errors of this one */
    Set_stop_event_propagated(!isAlone || !Get_callChain() || Get_error_code() == 13);
    return RunIsDone();
}
