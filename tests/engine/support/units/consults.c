/*
 * Opens a reference to a unit file and releases it again, round after round, until it is stopped
 * or a request fails. One block serves all requests, and End frees it.
 */
#include "consults.h"
#include "Requests.h"

static struct Request* RequestOf(void) { return (struct Request*)block; }

static ResumePoint Open(void);

static ResumePoint End(void)
{
    if (target)
        ReleaseKQRef(target);  /* the engine may not have released it */
    DSDisposeHandle(RequestOf()->errorText);
    DSDisposePtr(RequestOf());
    return RunIsDone();
}

static ResumePoint Closed(struct QElement* element)
{
    if (IsStopped() || RequestOf()->error)
        return End();
    /* Released already, so End must not do it again. */
    target = 0;
    Set_count(++rounds);
    return Open();
}

static ResumePoint Opened(struct QElement* element)
{
    target = RequestOf()->own[8];
    Set_error(RequestOf()->error);
    return IsStopped() || RequestOf()->error ? End() : AskForRelease(RequestOf(), target, Closed);
}

static ResumePoint Open(void)
{
    struct Request* request = RequestOf();
    /* The slots still hold the former round's values, such as the reference in own[8]. */
    for (int i = 0; i < 10; i++)
        request->own[i] = 0;
    FStringToPath(Get_file(), &place);
    request->own[1] = (unsigned)place;
    request->own[6] = ~0u;
    return Ask(request, kOpen, Opened);
}

ResumePoint Main(struct QElement* element)
{
    target = rounds = 0;
    block = (unsigned)DSNewPClr(sizeof(struct Request));
    /* End reads the block, so it can't be used without one. */
    return block ? Open() : StopWith(kNoMemory, 0);
}
