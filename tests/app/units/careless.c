#include "careless.h"

int RT_ROUTINE(1, 162)(struct DSHeader*, struct QElement*, const void* error, int code, int nodeName, int extra, int notify);

ResumePoint Fail(struct QElement* element)
{
    if (IsStopped() || round == Get_rounds()) {
        Set_ends(round);
        return RunIsDone();
    }
    round++;
    gElement->resumePoint = Fail;
    fault.status = 1;
    fault.code = Get_code();
    if (RT_ROUTINE(1, 162)(gDataSpace, gElement, &fault, 0, 0, 0, 1))
        return Fail;
    Set_handled(round);
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    round = 0;
    Set_handled(0);
    Set_ends(0);
    return Fail(element);
}
