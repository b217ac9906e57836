/*
 * Asks Plain and then Boosted for the same hours and packs both flows into one number: 6 and 12
 * give 6000012.
 */
#include "floods.h"

static ResumePoint End(struct QElement* element)
{
    Set_flow(1000000 * first + Boosted_flow);
    return RunIsDone();
}

static ResumePoint AskTurbo(struct QElement* element)
{
    first = Plain_flow;
    return Call_Boosted(&turbo, Get_hours(), End);
}

ResumePoint Main(struct QElement* element) { return Call_Plain(&pump, Get_hours(), AskTurbo); }
