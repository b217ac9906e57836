/*
 * Calls Simulate, Front, Phase and Climb in turn. Each gets the result of the one before, and End
 * hands out the last.
 */
#include "sorts.h"

static ResumePoint End(struct QElement* element)
{
    Set_result(Climb_twice);
    return RunIsDone();
}
static ResumePoint Phased(struct QElement* element) { return Call_Climb(Phase_twice, End); }
static ResumePoint Fronted(struct QElement* element) { return Call_Phase(Front_twice, Phased); }
static ResumePoint Simulated(struct QElement* element) { return Call_Front(Simulate_twice, Fronted); }

ResumePoint Main(struct QElement* element) { return Call_Simulate(Get_number(), Simulated); }
