/*
 * Passes its number to another unit, and outputs that unit's next value.
 */
#include "conjures.h"

static ResumePoint Shown(struct QElement* element)
{
    Set_next(Show_next);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element) { return Call_Show(Get_number(), Shown); }
