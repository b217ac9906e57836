#include "consoles.h"

struct LStr { int length; char text[1]; };
int RT_ROUTINE(1, 162)(struct DSHeader*, struct QElement*, const void* error, int code, int nodeName, int extra, int notify);

ResumePoint Main(struct QElement* element)
{
    Set_codes(sum += Get_error_code());
    Set_chain(Get_callChain() ? (*Get_callChain())->length : 0);
    Set_stop_event_propagated(Get_error_code() == 13);
    if (RT_ROUTINE(1, 162)(gDataSpace, gElement, 0, 5, 0, 0, 0) != 1)  /* its own errors are nobody's */
        Set_codes(sum = -1);
    return RunIsDone();
}
