/*
 * Takes its object, then gives back the number, unless it is stopped.
 */
#include "elder_area.h"
#include "Kin.h"

ResumePoint Main(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    TakeObject(Get_self());
    return GiveBack(number);
}
