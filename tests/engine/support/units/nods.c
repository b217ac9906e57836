#include "nods.h"

ResumePoint Main(struct QElement* element)
{
    Set_calls(++nods);
    return RunIsDone();
}
