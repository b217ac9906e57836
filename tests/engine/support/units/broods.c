#include "broods.h"

ResumePoint Prepare(struct QElement* element)
{
    if (!((volatile struct QElement*)gElement)->codeWord)
        return Prepare;
    prepared++;
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    Set_result(41 + prepared);
    return RunIsDone();
}
