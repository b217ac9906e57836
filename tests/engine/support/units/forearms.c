/*
 * Calls a unit through the reference tool, first Add and then one opened from a path, with the
 * same inputs 3 and 4. Prepare starts this chain, and Main reports both totals from the shared
 * variables.
 */
#include "unitfile/References.h"
#include "forearms.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }
static ResumePoint Call(ResumePoint (*next)(struct QElement*)) { return CallUnit(tool, TERMINALS(&left, &right, &total, 0), next); }
static ResumePoint CallOpened(struct QElement* element) { return ReferenceError() ? RunIsDone() : Call(End); }

static ResumePoint Open(struct QElement* element)
{
    first = total;
    /* Cleared so that the first sum can't pass for the second. */
    total = 0;
    SetPath(&place, "/c/sum.kq");
    return OpenUnit(place, tool, CallOpened);
}

ResumePoint Prepare(struct QElement* element)
{
    left = 3;
    right = 4;
    tool = Add;
    return Call(Open);
}

ResumePoint Main(struct QElement* element)
{
    Set_had(first);
    Set_opened(total);
    return RunIsDone();
}
