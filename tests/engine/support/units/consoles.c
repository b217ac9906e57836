#include "consoles.h"

int RT_ROUTINE(1, 162)(struct DSHeader*, struct QElement*, const void* error, int code, int nodeName, int extra, int notify);

ResumePoint Main(struct QElement* element)
{
    const int isAlone = RT_ROUTINE(1, 162)(gDataSpace, gElement, 0, 5, 0, 0, 0);  /* nobody handles its own errors */
    Set_stop_event_propagated(!isAlone || !Get_callChain() || Get_error_code() == 13);
    return RunIsDone();
}
