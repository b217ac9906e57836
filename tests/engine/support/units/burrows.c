/*
 * Calls Below with one step less, then hands its total and one to Sum by reference. No steps, or a
 * stop, lead straight to End; an error gives -1.
 */
#include "unitfile/References.h"
#include "burrows.h"

static ResumePoint End(struct QElement* element)
{
    Set_total(ReferenceError() ? -1 : value);
    return RunIsDone();
}

static ResumePoint Add(struct QElement* element)
{
    value = Below_total;
    return CallUnit(Sum, TERMINALS(&value, &one, &value, &count), End);
}

ResumePoint Main(struct QElement* element)
{
    value = 0;
    gElement->codeWord = 0;
    return Get_steps() > 0 && !IsStopped() ? Call_Below(Get_steps() - 1, Add) : End;
}
