/*
 * Calls Sum over and over, feeding value and count back in as its inputs. Round checks for an
 * error before the next call, and Add makes it, after a pause if one is set.
 */
#include "unitfile/References.h"
#include "leans.h"

static ResumePoint Round(struct QElement* element);
static ResumePoint Add(struct QElement* element) { return CallUnit(Sum, TERMINALS(&value, &one, &value, &count), Round); }

static ResumePoint Round(struct QElement* element)
{
    Set_error(ReferenceError());
    if (!ReferenceError() && left-- > 0 && !IsStopped())
        return Get_pause() ? WaitFor(0, Get_pause(), Add) : Add(element);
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
