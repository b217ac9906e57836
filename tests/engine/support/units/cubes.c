/*
 * Outputs the third power of its number.
 */
#include "cubes.h"

ResumePoint Main(struct QElement* element)
{
    Set_cube(Get_number() * Get_number() * Get_number());
    return RunIsDone();
}
