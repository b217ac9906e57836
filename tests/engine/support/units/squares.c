/*
 * Squares the number. Multiples of 8, with 0 among them, also wait.
 */
#include "squares.h"

ResumePoint Main(struct QElement* element)
{
    Set_square(Get_number() * Get_number());
    return Get_number() % 8 ? RunIsDone() : WaitFor(0, 1, EndRun);
}
