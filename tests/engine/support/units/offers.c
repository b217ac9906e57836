#include "offers.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

ResumePoint Main(struct QElement* element)
{
    Set_event(UserEventCreate(gDataSpace->typeMap, TypeOf_number));
    pause = NewWaiter(NewOccurrence());
    return WaitFor(pause, -1, End);
}
