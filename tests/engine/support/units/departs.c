/*
 * Starts one or two clumps that call other units, as an input chooses, and ends the run after a
 * wait. Main keeps no count of them, so the run can end while their calls are under way.
 */
#include "departs.h"

static ResumePoint EndPooled(struct QElement* element)
{
    Set_pooled(Sprout_result);
    /* Ends only this clump; the run is left to End. */
    return 0;
}
static ResumePoint EndFirst(struct QElement* element)
{
    Set_first(One_callers);
    return 0;
}
static ResumePoint EndSecond(struct QElement* element)
{
    Set_second(Other_callers);
    return 0;
}
ResumePoint Pooled(struct QElement* element) { return Call_Sprout(EndPooled); }
ResumePoint First(struct QElement* element) { return Call_One(EndFirst); }
ResumePoint Second(struct QElement* element) { return Call_Other(EndSecond); }

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

ResumePoint Main(struct QElement* element)
{
    Set_pooled(0);
    if (Get_pools()) {
        Start_Pooled();
    } else {
        Start_First();
        Start_Second();
    }
    return WaitFor(0, 5, End);
}
