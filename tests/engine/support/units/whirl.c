#include "whirl.h"

ResumePoint Main(struct QElement* element)
{
    runs++;
    Set_force(*(int*)Get_pump()->data * Get_current() + runs);
    return RunIsDone();
}
