/*
 * Calls Knead over and over, giving out grains and a count each time, until that count is the
 * wanted one or the unit is stopped.
 */
#include "bakes.h"

static ResumePoint Bake(struct QElement* element)
{
    Set_grains(Knead_grains);
    Set_loaves(++baked);
    return IsStopped() || baked == Get_wanted() ? RunIsDone() : Call_Knead(Get_turns(), Bake);
}

ResumePoint Main(struct QElement* element)
{
    baked = 0;
    return Call_Knead(Get_turns(), Bake);
}
