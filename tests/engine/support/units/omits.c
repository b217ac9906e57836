#include "unitfile/References.h"
#include "omits.h"

static ResumePoint Go(struct QElement* element);

static ResumePoint Called(struct QElement* element)
{
    failed += Direct_wrong;
    Set_wrong(failed);
    Set_calls(++made);
    return IsStopped() ? RunIsDone() : Go(element);
}
static ResumePoint CalledByReference(struct QElement* element)
{
    failed += ReferenceError() ? 1 : result;
    return IsStopped() ? RunIsDone() : Call_Direct(Called);
}
static ResumePoint Go(struct QElement* element) { return CallUnit(Get_target(), TERMINALS(0, &result), CalledByReference); }

ResumePoint Main(struct QElement* element)
{
    made = failed = 0;
    return Go(element);
}
