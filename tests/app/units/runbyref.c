#include "runbyref.h"

enum { kOpen = 3, kRelease = 5, kCallMethod = 6, kUnitClass = 2, kRunMethod = 1003 };

struct Request {
    unsigned occurrence, resumption;
    struct QElement* clump;
    void* record;
    void* reply;
    unsigned reserved;
    int error;
    void* errorText;
    unsigned own[10];
};
struct Parameter {
    unsigned words[6];
    void* data;
    unsigned reserved;
};
struct Work {
    struct Request request;
    struct Parameter parameters[3];
    unsigned char waits, releases;
};

void* RT_ROUTINE(17, 3)(unsigned size);
int RT_ROUTINE(17, 1)(void* pointer);
int RT_ROUTINE(13, 7)(void* text, void** path);
int RT_ROUTINE(1, 31)(struct DSHeader*, void* request, int procedure, unsigned loopKind);

static struct Work* WorkOf(void) { return (struct Work*)block; }

static ResumePoint Ask(int procedure, ResumePoint (*next)(struct QElement*))
{
    struct Request* request = &WorkOf()->request;
    request->occurrence = NewOccurrence();
    request->resumption = NewWaiter(request->occurrence);
    request->clump = gElement;
    gElement->resumePoint = next;
    return RT_ROUTINE(1, 31)(gDataSpace, request, procedure, 1) ? 0 : next;
}

static ResumePoint Closed(struct QElement* element)
{
    RT_ROUTINE(17, 1)(WorkOf());
    return RunIsDone();
}

static ResumePoint Ended(struct QElement* element)
{
    struct Request* request = &WorkOf()->request;
    Set_error(request->error);
    Set_ended(request->reply == 0);
    request->own[0] = kUnitClass;
    request->own[1] = 0;
    request->own[2] = target;
    return Ask(kRelease, Closed);
}

static ResumePoint Opened(struct QElement* element)
{
    struct Work* work = WorkOf();
    target = work->request.own[8];
    if (work->request.error) {
        Set_error(work->request.error);
        return Closed(element);
    }
    work->waits = 1;
    work->parameters[1].data = &work->waits;
    work->parameters[2].data = &work->releases;
    work->request.own[0] = kUnitClass;
    work->request.own[1] = target;
    work->request.own[2] = (unsigned)gDataSpace->unit;
    work->request.own[3] = 0;
    work->request.own[4] = kRunMethod;
    work->request.own[5] = 3;
    work->request.own[6] = (unsigned)work->parameters;
    work->request.own[7] = work->request.own[8] = work->request.own[9] = 0;
    return Ask(kCallMethod, Ended);
}

ResumePoint Main(struct QElement* element)
{
    block = (unsigned)RT_ROUTINE(17, 3)(sizeof(struct Work));
    struct Request* request = &WorkOf()->request;
    RT_ROUTINE(13, 7)(Get_file(), (void**)&request->own[1]);
    request->own[6] = ~0u;
    return Ask(kOpen, Opened);
}
