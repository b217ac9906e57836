/*
 * Turns the given cookie into a session for Look, then calls Make with the colour and registers
 * its result. The registration gets own twice, and made takes what own holds afterwards.
 */
#include "slides.h"

enum { kWhenIdle = 2 };

static ResumePoint Made(struct QElement* element)
{
    own = 0;
    GMRegisterSesn(0, Make_result, (void*)&own, (void*)&own, gDataSpace->typeMap, TypeOf_own, kWhenIdle);
    Set_made(own);
    return RunIsDone();
}

static ResumePoint Seen(struct QElement* element)
{
    Set_seen(Look_result);
    return Call_Make(Get_colour(), Made);
}

ResumePoint Main(struct QElement* element)
{
    unsigned slide = 0;
    int hasId;
    GMCookieToSesn((void*)Get_given(), &slide, &hasId);
    return Call_Look(slide, Seen);
}
