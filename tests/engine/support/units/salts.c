#include "salts.h"

static ResumePoint End(struct QElement* element)
{
    Set_grains(pinches);
    return RunIsDone();
}

/* Others want it while it gives way. */
ResumePoint Main(struct QElement* element)
{
    pinches++;
    return End;
}
