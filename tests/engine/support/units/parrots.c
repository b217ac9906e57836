#include "parrots.h"

ResumePoint Main(struct QElement* element)
{
    Set_said(Get_word());
    Set_error_out(Get_error_in());
    return RunIsDone();
}
