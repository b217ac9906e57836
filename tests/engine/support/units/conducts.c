/*
 * Calls two units one after the other, and outputs the waits of both at the end.
 */
#include "conducts.h"

static ResumePoint End(struct QElement* element)
{
    Set_waits(Beat_waits);
    Set_swings(Swing_waits);
    return RunIsDone();
}

static ResumePoint Swing(struct QElement* element) { return Call_Swing(End); }
ResumePoint Main(struct QElement* element) { return Call_Beat(Swing); }
