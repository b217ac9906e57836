#include "otherlevel.h"

ResumePoint Read(struct QElement* element)
{
    Read_Level();
    Set_error(Level_error);
    return RunIsDone();
}
