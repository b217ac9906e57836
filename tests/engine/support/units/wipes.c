#include "wipes.h"

ResumePoint Count(struct QElement* element)
{
    Set_count(++runs);
    return RunIsDone();
}
