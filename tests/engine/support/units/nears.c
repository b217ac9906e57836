#include "unitfile/References.h"
#include "nears.h"

static ResumePoint End(struct QElement* element)
{
    Set_error(ReferenceError() ? ReferenceError() : its);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    next = Get_depth() - 1;
    its = 0;
    gElement->codeWord = 0;
    return Get_depth() > 0 ? CallUnit(Self, TERMINALS(&next, &its), End) : End;
}
