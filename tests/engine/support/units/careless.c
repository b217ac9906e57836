#include "careless.h"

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
    const int before = last;
    Set_handled(last = round);  /* after an error has been reported, the clump may go on at any time on another thread */
    const unsigned char state = gElement->state;
    if (round % 2)
        gElement->state = kQESuspended;  /* compilers differ in this */
    if (!ErrorOutOccurred(gDataSpace, gElement, &fault, 0, 0, 0, 1))
        return 0;
    gElement->state = state;
    Set_handled(last = before);
    return Fail;
}

ResumePoint Main(struct QElement* element)
{
    round = last = 0;
    Set_handled(0);
    Set_ends(0);
    return Fail(element);
}
