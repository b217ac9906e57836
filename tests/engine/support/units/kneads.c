/*
 * Calls Salt turns + 1 times, or until stopped if turns is negative.
 */
#include "kneads.h"

static ResumePoint Knead(struct QElement* element)
{
    Set_grains(Salt_grains);
    if (Get_turns() < 0 ? IsStopped() : turn++ >= Get_turns())
        return RunIsDone();
    return Call_Salt(Knead);
}

ResumePoint Main(struct QElement* element)
{
    turn = 0;
    return Call_Salt(Knead);
}
