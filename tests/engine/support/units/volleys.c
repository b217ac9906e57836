#include "unitfile/References.h"
#include "volleys.h"

static ResumePoint End(struct QElement* element)
{
    Set_error(ReferenceError() ? ReferenceError() : its);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    next = Get_to();
    own = Get_back();
    left = Get_times() - 1;
    its = 0;
    return left >= 0 ? CallUnit(next, TERMINALS(&own, &next, &left, &its), End) : End;
}
