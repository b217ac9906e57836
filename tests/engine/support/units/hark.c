#include "hark.h"
#include "Instruments.h"

#define TYPE gDataSpace->typeMap, TypeOf_device

static int AwaitEvent(struct VisaIOState* state)
{
    unsigned came;
    VisaEnableEvent((void*)device, kServiceRequest, kQueuesEvents, 0, TYPE);
    return VisaWaitOnEvent((void*)device, Get_event(), ~0u, TYPE, &came, 0, state);
}

static ResumePoint Read(struct QElement* element)
{
    struct VisaIOState state = {0, kIOWaits, 0, 0};
    unsigned count;
    if (IsStopped())
        return RunIsDone();
    Set_reads(++tries);
    const int result = Get_event() ? AwaitEvent(&state) : VisaRead((void*)device, &answer, 100, &count, &state, TYPE);
    Set_status(result ? result : state.status);
    return Read;
}

ResumePoint Main(struct QElement* element)
{
    struct VisaIOState state = {0, kIOWaits, 0, 0};
    unsigned refnum = 0, count;
    tries = 0;
    FindRefObj(*Get_resource(), &refnum, TYPE);
    device = refnum;
    VisaWrite((void*)device, Get_limit(), &count, &state, TYPE);  // this opens the instrument
    Print("Reads");
    return Read;
}
