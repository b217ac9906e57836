#include "gongs.h"

ResumePoint Main(struct QElement* element)
{
    if (!Door.occurrence)
        Door.occurrence = AllocOccur();
    Set_signal(Door.occurrence);
    Draw_drawn(Get_number());
    if (Get_ends()) {
        DeallocOccur(Door.occurrence);
        Door.occurrence = 0;
    }
    return RunIsDone();
}
