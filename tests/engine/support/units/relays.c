#include "relays.h"

static ResumePoint End(struct QElement* element)
{
    Set_rank(Last_rank);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return Call_Last(End); }
