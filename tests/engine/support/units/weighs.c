#include "weighs.h"

struct Block { int reserved; short unit; struct Block* next; unsigned completion; int request; short result; };

ResumePoint Main(struct QElement* element)
{
    enum { kRead = 0 };
    void* const device = DevOpen("\5Scale", 1, &error);
    struct Block* const own = DSNewPClr(sizeof *own);
    block = (unsigned)own;
    Set_opened(error);
    Set_result(DevWrtRd(device, own, kRead, 0, 0));
    DSDisposePtr(own);  /* nobody may write there any more */
    Set_device((unsigned)device);
    return RunIsDone();
}
