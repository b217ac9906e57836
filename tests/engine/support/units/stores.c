/*
 * Raises Level by added, then hands out the error and the new Level.
 */
#include "stores.h"

ResumePoint Main(struct QElement* element)
{
    Write_Level(Read_Level() + Get_added());
    Set_error(Level_error);
    Set_found(Read_Level());
    return RunIsDone();
}
