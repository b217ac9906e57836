#include "salts.h"

static ResumePoint End(struct QElement* element)
{
    Set_grains(pinches);
    return RunIsDone();
}

/* Other callers want the subroutine while it yields. */
ResumePoint Main(struct QElement* element)
{
    pinches++;
    return End;
}
