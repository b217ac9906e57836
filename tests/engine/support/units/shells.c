#include "shells.h"
#include "OutsideCall.h"

ResumePoint Main(struct QElement* element)
{
    int answer = 0;
    Set_error(CallOutside(Get_library(), Get_function(), Get_number(), 0, &answer));
    Set_result(answer);
    return RunIsDone();
}
