/*
 * Opens a device, sends it the alarm text and waits for its service request.
 */
#include "leaves.h"
#include "Instruments.h"

#define TYPE gDataSpace->typeMap, TypeOf_device

static int AwaitAlarm(void)
{
    struct VisaIOState state = {0, kIOWaits, 0, 0};
    unsigned count, came, event = 0;
    /* Events are enabled before the write, so that a request which follows the write at once is
       queued for the wait. */
    return VisaEnableEvent((void*)device, kServiceRequest, kQueuesEvents, 0, TYPE) < 0 || VisaWrite((void*)device, Get_alarm(), &count, &state, TYPE) ||
           VisaWaitOnEvent((void*)device, kServiceRequest, ~0u, TYPE, &came, &event, &state) < 0 || !event;
}

ResumePoint Main(struct QElement* element)
{
    unsigned refnum = 0, opened = 0;
    FindRefObj(NameIn(Get_resource()), &refnum, TYPE);
    device = refnum;
    Set_failed(VisaOpen((void*)device, 0, 0, TYPE, &opened, 0) || AwaitAlarm());
    return RunIsDone();
}
