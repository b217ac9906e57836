/*
 * Calls Show, then hands the slide behind its result to Look. The result stays in mine for the
 * next Show.
 */
#include "lectures.h"

static ResumePoint Looked(struct QElement* element)
{
    Set_seen(Look_result);
    return RunIsDone();
}

static ResumePoint Shown(struct QElement* element)
{
    unsigned slide = 0;
    int hasId;
    mine = Show_made;
    GMCookieToSesn((void*)mine, &slide, &hasId);
    return Call_Look(slide, Looked);
}
ResumePoint Main(struct QElement* element) { return Call_Show(mine, Get_colour(), Shown); }
