/*
 * Opens a unit from a file and calls it by reference for a number of rounds, without the
 * ready-made call routines. Main asks for the opening, Opened starts the first call, Call and
 * Called take turns until the rounds are used up, and Close leads to Closed, which frees the
 * memory. The request, the parameters and the count lie in one block, since they must outlast each
 * return to the engine.
 */
#include "byref.h"
#include "Requests.h"

enum { kOwnDataSpace = 8 };

/* What the unit keeps in its own memory. */
struct Work {
    struct Request request;
    struct KQParamTable call;
    struct KQParam params[1];
    int count;
};

/* Valid only between the allocation in Main and the end of Closed. The pointer is kept as an
   unsigned, so it must fit in 32 bits. */
static struct Work* WorkOf(void) { return (struct Work*)block; }

static ResumePoint Closed(struct QElement* element)
{
    if (IsStopped() || WorkOf()->request.error)
        ReleaseKQRef(target);  /* the engine may not have released it */
    /* The error text is reached through the block, so it has to go first. */
    DSDisposeHandle(WorkOf()->request.errorText);
    DSDisposePtr(WorkOf());
    return RunIsDone();
}

static ResumePoint Close(void)
{
    if (!IsStopped())
        return AskForRelease(&WorkOf()->request, target, Closed);
    ReleaseKQRef(target);
    return Closed(gElement);
}

static struct DSHeader* Reset(struct DSHeader* dataSpace, struct QElement* element)
{
    /* called is the callee's data space during a call and 0 otherwise, so a reset can reach the
       callee as well. */
    return ResetWithCallee(dataSpace, element, PLACE(&called));
}

static ResumePoint Call(void);

static ResumePoint Called(struct QElement* element)
{
    called = 0;
    KQRefFinishNativeCall(target);
    Set_count(WorkOf()->count);
    /* Counted down behind the call: 3 rounds make three calls, but 0 rounds still make one. */
    return --left > 0 && !IsStopped() ? Call() : Close();
}

static ResumePoint Call(void)
{
    struct Work* work = WorkOf();
    struct DSHeader** dataSpace = 0;
    int error = KQRefPrepNativeCall(target, &dataSpace);
    if (error) {
        Set_error(error);
        return Close();
    }
    work->call.tag = kKQParamTableTag;
    work->call.count = 1;
    /* The callee's result goes straight into the block, where Called finds it; 4 is its size in
       bytes. */
    work->params[0] = (struct KQParam){&work->count, 4};
    called = (unsigned)dataSpace;
    gElement->paramTable = &work->call;
    /* Set before the callee is entered, as this is where the element goes on afterwards. */
    gElement->resumePoint = Called;
    struct DSHeader* callee = PooledKQEntrance(gElement, &(*dataSpace)->entry);
    /* Without an entrance there is nothing to run now, and 0 goes back to the engine. */
    return callee ? callee->entryAddress : 0;
}

static ResumePoint Opened(struct QElement* element)
{
    /* The opened reference comes back in the request itself. */
    target = WorkOf()->request.own[8];
    Set_error(WorkOf()->request.error);
    left = Get_rounds();
    return WorkOf()->request.error ? Closed(element) : IsStopped() ? Close() : Call();
}

ResumePoint Main(struct QElement* element)
{
    gDataSpace->procs[kProcReset] = (CodeProc)Reset;
    target = called = 0;
    /* The block comes cleared, so the fields of the request that are not set below are 0. */
    block = (unsigned)DSNewPClr(sizeof(struct Work));
    if (!block)
        return StopWith(kNoMemory, 0);
    struct Request* request = &WorkOf()->request;
    FStringToPath(Get_file(), &place);
    request->own[1] = (unsigned)place;
    request->own[3] = kOwnDataSpace;
    request->own[6] = ~0u;
    return Ask(request, kOpen, Opened);
}
