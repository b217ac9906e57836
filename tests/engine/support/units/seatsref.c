#include "unitfile/References.h"
#include "seatsref.h"

static ResumePoint Called(struct QElement* element)
{
    Set_error(ReferenceError());
    Set_first((*taken.places)->items[0]);
    Set_total(sum);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element) { return CallUnit(Get_target(), TERMINALS(0, &taken, &sum), Called); }
