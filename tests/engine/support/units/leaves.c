#include "leaves.h"
#include "Instruments.h"

#define TYPE gDataSpace->typeMap, TypeOf_device

static int AwaitAlarm(void)
{
    struct VisaIOState state = {0, kIOWaits, 0, 0};
    unsigned count, came, event = 0;
    return RT_ROUTINE(7, 9)(device, kServiceRequest, kQueuesEvents, 0, TYPE) < 0 || RT_ROUTINE(7, 14)(device, Get_alarm(), &count, &state, TYPE) ||
           RT_ROUTINE(7, 12)(device, kServiceRequest, ~0u, TYPE, &came, &event, &state) < 0 || !event;
}

ResumePoint Main(struct QElement* element)
{
    unsigned refnum = 0, opened = 0;
    RT_ROUTINE(1, 11)(*Get_resource(), &refnum, TYPE);
    device = refnum;
    Set_failed(RT_ROUTINE(7, 44)(device, 0, 0, TYPE, &opened, 0) || AwaitAlarm());
    return RunIsDone();
}
