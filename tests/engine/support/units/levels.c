/*
 * Adds to Level and reports what it reads back afterwards.
 */
#include "levels.h"

ResumePoint Add(struct QElement* element)
{
    Write_Level(Read_Level() + Get_added());
    Set_level(Read_Level());
    return RunIsDone();
}
