/*
 * Adds to Level round by round, with a separate read and write each time.
 */
#include "level.h"

ResumePoint Add(struct QElement* element)
{
    int found = 0;
    for (left = Get_rounds(); left > 0; left--) {
        found = Read_Level();
        Write_Level(found + Get_added());
    }
    Set_found(Read_Level());
    Set_error(Level_error);
    return RunIsDone();
}
