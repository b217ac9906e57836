#include "wide.h"

ResumePoint Main(struct QElement* element)
{
    Set_last(Get_v129());
    Set_length((**Place_word())->cnt);
    return RunIsDone();
}
