#include "greets.h"

enum { kInProgress = 55, kThisMachine = 0x7F000001 };

struct Greeting {
    struct { struct QElement* element; int error; unsigned conn; } wait;
    unsigned* opened;
    unsigned short* port;
    struct LStr*** address;
    unsigned listener;
    const int* limit;
    int wantsName;
    unsigned caller;
};
#define GREETING ((struct Greeting*)block)

static ResumePoint Listen(struct QElement* element);

static ResumePoint Called(struct QElement* element)
{
    if (IsStopped()) {
        Set_ends(++ended);
        Set_port(0);
        DSDisposePtr((void*)block);
        block = 0;
        return RunIsDone();
    }
    Set_calls(++called);
    TCPCloseConCover(GREETING->caller);
    return Listen(element);
}

/* Whoever stops the clump puts it back on its queue. */
static ResumePoint Listen(struct QElement* element)
{
    RTSetCleanupProc(EnQRunQ, gElement, kWhenClumpIsStopped);
    GREETING->wait.element = gElement;
    gElement->resumePoint = Called;
    return TCPWaitListenCover(GREETING) == kInProgress ? 0 : Called;
}

ResumePoint Main(struct QElement* element)
{
    unsigned records[5] = {0};
    const unsigned ip = kThisMachine;
    unsigned short port = 0;
    block = (unsigned)DSNewPClr(sizeof(struct Greeting));
    GREETING->opened = &GREETING->caller;
    TCPCreateListenCover(records, -1, 0, 0, &ip, &GREETING->listener, &port);
    called = 0;
    Set_port(port);
    return Listen(element);
}
