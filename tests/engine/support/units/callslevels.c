/*
 * Calls First with 12, then Second with 30, and gives out only Second's level.
 */
#include "callslevels.h"

static ResumePoint End(struct QElement* element)
{
    Set_level(Second_level);
    return RunIsDone();
}

static ResumePoint Again(struct QElement* element) { return Call_Second(30, End); }

ResumePoint Main(struct QElement* element) { return Call_First(12, Again); }
