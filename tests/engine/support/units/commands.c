/*
 * Calls another unit with fixed values and a text, and outputs what it shows.
 */
#include "commands.h"

static ResumePoint End(struct QElement* element)
{
    Set_shown(Obey_shown);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Obey(7, &word, 1, End); }
