#include "panelledby.h"

static ResumePoint SubWithoutDone(struct QElement* element)
{
    Set_subwithout(SubWithout_seen);
    return RunIsDone();
}
static ResumePoint SubWithDone(struct QElement* element)
{
    Set_subwith(SubWith_both);
    return Call_SubWithout(SubWithoutDone);
}
static ResumePoint WithoutDone(struct QElement* element)
{
    Set_without(Without_seen);
    return Call_SubWith(Get_level(), SubWithDone);
}
static ResumePoint WithDone(struct QElement* element)
{
    Set_with(With_both);
    return Call_Without(WithoutDone);
}
ResumePoint Main(struct QElement* element) { return Call_With(Get_level(), WithDone); }
