#include "weighs.h"

struct Block { int reserved; short unit; struct Block* next; unsigned completion; int request; short result; };

static ResumePoint GoOn(struct QElement* element) { return IsStopped() ? RunIsDone() : GoOn; }

ResumePoint Main(struct QElement* element)
{
    enum { kRead = 0, kStatus = 0 };
    void* const device = DevOpen("\5Scale", 1, &error);
    struct Block* const own = DSNewPClr(sizeof *own);
    block = (unsigned)own;
    Set_opened(error);
    Set_device((unsigned)device);
    Set_result(DevWrtRd(device, own, kRead, Get_goesOn(), 0));
    if (Get_goesOn())
        return GoOn;
    if (Get_asks()) {
        Set_result(DevCtrlStat(device, own, kStatus, 0, 0));
        Set_opened(DevAbort(device, own, 0));
    }
    DSDisposePtr(own);  /* nothing may write there any more */
    return RunIsDone();
}
