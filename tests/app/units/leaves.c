#include "leaves.h"
#include "Instruments.h"

ResumePoint Main(struct QElement* element)
{
    unsigned refnum = 0, opened = 0;
    RT_ROUTINE(1, 11)(*Get_resource(), &refnum, gDataSpace->typeMap, TypeOf_device);
    device = refnum;
    Set_failed(RT_ROUTINE(7, 44)(device, 0, 0, gDataSpace->typeMap, TypeOf_device, &opened, 0));
    return RunIsDone();
}
