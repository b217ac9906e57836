#include "cracks.h"

static ResumePoint End(struct QElement* element)
{
    file = name = 0;  /* they are the inputs' */
    Set_result(Shell_result);
    Set_error(Shell_error);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    file = Get_library();
    name = Get_function();
    return Call_Shell(&file, &name, Get_number(), End);
}
