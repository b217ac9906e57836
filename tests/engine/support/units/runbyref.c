#include "runbyref.h"
#include "Requests.h"

enum { kRunMethod = 1003 };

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

static struct Work* WorkOf(void) { return (struct Work*)block; }

static ResumePoint Closed(struct QElement* element)
{
    if (IsStopped() || WorkOf()->request.error)
        ReleaseKQRef(target);  /* the engine may not have released it */
    DSDisposeHandle(WorkOf()->request.errorText);
    DSDisposePtr(WorkOf());
    return RunIsDone();
}

static ResumePoint Ended(struct QElement* element)
{
    struct Request* request = &WorkOf()->request;
    Set_error(request->error);
    Set_ended(request->reply == 0);
    if (IsStopped())
        return Closed(element);
    return AskForRelease(request, target, Closed);
}

static ResumePoint Opened(struct QElement* element)
{
    struct Work* work = WorkOf();
    target = work->request.own[8];
    if (work->request.error || IsStopped()) {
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
    return Ask(&work->request, kCallMethod, Ended);
}

ResumePoint Main(struct QElement* element)
{
    target = 0;
    block = (unsigned)DSNewPClr(sizeof(struct Work));
    if (!block)
        return StopWith(kNoMemory, 0);
    struct Request* request = &WorkOf()->request;
    FStringToPath(Get_file(), &place);
    request->own[1] = (unsigned)place;
    request->own[6] = ~0u;
    return Ask(request, kOpen, Opened);
}
