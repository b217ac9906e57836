#include "Checks.h"
#include "sojourns.h"

ResumePoint Other(struct QElement* element)
{
    Set_ready(1);
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    Start_Other();
    RealWait(gElement->runner, MilliSecs() + 3600000, MilliSecs(), 0);
    CHECK(IsStopped());
    return ChecksAreDone();
}
