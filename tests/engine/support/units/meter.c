#include "meter.h"

ResumePoint Main(struct QElement* element)
{
    Set_number(7);
    return RunIsDone();
}
