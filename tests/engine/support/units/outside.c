#include "outside.h"
#include "OutsideCall.h"

ResumePoint Main(struct QElement* element)
{
    int answer = 0;
    Set_error(CallOutside(Get_library(), Get_function(), Get_number(), Get_noCatch(), &answer));
    Set_result(answer);
    Set_quotient(1. / Get_number());
    return RunIsDone();
}
