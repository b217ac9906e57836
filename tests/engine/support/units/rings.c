#include "rings.h"

ResumePoint Main(struct QElement* element)
{
    Set_error(UserEventPost(0, Get_event(), gDataSpace->typeMap, TypeOf_number, &number, 0));
    return RunIsDone();
}
