/*
 * Writes a force made from the current and the run count, and reads it back.
 */
#include "cruises.h"

ResumePoint Main(struct QElement* element)
{
    runs++;
    Write_Force(own * Get_current() + runs);
    Set_force(Read_Force());
    return RunIsDone();
}
