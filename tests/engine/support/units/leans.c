#include "unitfile/References.h"
#include "leans.h"

static ResumePoint Round(struct QElement* element)
{
    Set_error(ReferenceError());
    if (!ReferenceError() && left-- > 0 && !IsStopped())
        return CallUnit(Sum, TERMINALS(&value, &one, &value, &count), Round);
    Set_total(value);
    Set_calls(count);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    value = 0;
    left = Get_rounds();
    Set_other(Watch);
    gElement->codeWord = 0;
    return Round(element);
}
