#include "idles.h"

static ResumePoint End(struct QElement* element)
{
    Set_woken(Doze_woken);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    Set_begun(1);
    return Call_Doze(Get_what(), Get_lent(), End);
}
