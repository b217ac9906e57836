/*
 * Passes copies of two names and a number to another unit, and outputs its result and error.
 */
#include "cracks.h"

static ResumePoint End(struct QElement* element)
{
    Set_result(Shell_result);
    Set_error(Shell_error);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    CopyValue(file, Get_library());
    CopyValue(name, Get_function());
    return Call_Shell(&file, &name, Get_number(), End);
}
