/*
 * Calls Note with the code and hands on what it saw.
 */
#include "member.h"

static ResumePoint End(struct QElement* element)
{
    Set_seen(Note_seen);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Note(Get_code(), End); }
