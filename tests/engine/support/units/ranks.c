/*
 * Passes the chosen value on unchanged as the shown one.
 */
#include "ranks.h"

ResumePoint Main(struct QElement* element)
{
    Set_shown(Get_chosen());
    return RunIsDone();
}
