/*
 * Calls Wide and hands on the length that it found.
 */
#include "skims.h"

static ResumePoint End(struct QElement* element)
{
    Set_length(Wide_length);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element) { return Call_Wide(End); }
