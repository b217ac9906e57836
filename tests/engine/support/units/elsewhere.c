/*
 * Connects to an application, opens a unit there by reference, calls it once per round while
 * adding up the results, and reads its name at the end. Each step fills in the request in the
 * shared block, and names the step that takes the answer. After an error the remaining work is
 * skipped, and the unit goes on to release what it has got so far.
 */
#include "elsewhere.h"
#include "Requests.h"

enum { kReadProperties = 4, kOpenApplication = 7, kApplicationClass = 1, kUnitName = 500 };

/* What the unit keeps in its own memory. */
struct Work {
    struct Request request;
    struct KQParamTable call;
    struct KQParam params[4];
    int values[4], total, firstError, failedStage;
    struct {
        unsigned ref, reserved;
        int error;
        unsigned char text[256];
    } result;
    struct {
        unsigned flags, id, ofObjects[4];
        void* data;
        unsigned reserved;
    } property;
    struct LStr** name;
};

static struct Work* WorkOf(void) { return (struct Work*)block; }

/* Notes the first error, and how far the unit had come. */
static void Note(int stage, int error)
{
    struct Work* work = WorkOf();
    /* Stage 1 is the connection, 2 the opening, 3 the preparation of a call, 4 the call and 5 the
       name. */
    if (!error || work->firstError)
        return;
    work->firstError = error;
    work->failedStage = stage;
}

static ResumePoint End(struct QElement* element)
{
    /* Stays 0 if the connection failed, and then there is nothing to release. */
    if (app)
        ReleaseJQAppRef(app);
    Set_total(WorkOf()->total);
    Set_error(WorkOf()->firstError);
    Set_stage(WorkOf()->failedStage);
    if (WorkOf()->name)
        Set_name(WorkOf()->name);
    DSDisposeHandle(WorkOf()->request.errorText);
    /* Comes last, as the outputs above are read from this block. */
    DSDisposePtr(WorkOf());
    return RunIsDone();
}

static ResumePoint Released(struct QElement* element)
{
    if (IsStopped())
        ReleaseKQRef(target);  /* the engine may not have released it */
    return End(element);
}

static ResumePoint Release(void)
{
    if (!IsStopped())
        return AskForRelease(&WorkOf()->request, target, Released);
    return Released(gElement);
}

static ResumePoint NameRead(struct QElement* element)
{
    Note(5, WorkOf()->request.error);
    return Release();
}

static ResumePoint ReadName(void)
{
    struct Work* work = WorkOf();
    work->property.flags = 1;
    work->property.id = kUnitName;
    /* The answer puts the text's handle here, and End hands it to the output. */
    work->property.data = &work->name;
    work->request.own[0] = kUnitClass;
    work->request.own[1] = target;
    work->request.own[2] = (unsigned)gDataSpace->unit;
    work->request.own[4] = 1;
    work->request.own[5] = (unsigned)&work->property;
    return Ask(&work->request, kReadProperties, NameRead);
}

static struct DSHeader* Reset(struct DSHeader* dataSpace, struct QElement* element)
{
    /* Main hooks this in, so that a reset of this unit also reaches the one it is calling. */
    return ResetWithCallee(dataSpace, element, PLACE(&called));
}

static ResumePoint Call(void);

static ResumePoint Called(struct QElement* element)
{
    struct Work* work = WorkOf();
    /* The callee has returned, so a reset must no longer reach it. */
    called = 0;
    /* Belongs to the preparation in Call, and is needed even if the call has failed. */
    KQRefFinishNativeCall(target);
    Note(4, work->result.error);
    work->total += work->values[2];
    if (work->result.error || IsStopped())
        return Release();
    /* With 3 rounds the callee gets 3, 2 and 1; with 0 there is still one call. */
    return --left > 0 ? Call() : ReadName();
}

static ResumePoint Call(void)
{
    struct Work* work = WorkOf();
    struct DSHeader** dataSpace = 0;
    const int error = KQRefPrepNativeCall(target, &dataSpace);
    if (error) {
        Note(3, error);
        return Release();
    }
    work->values[0] = left;
    work->values[1] = 100;
    work->values[2] = 0;
    work->result.error = 0;
    work->result.ref = target;
    work->call.tag = kKQParamTableTag;
    work->call.count = 4;
    work->call.keepsHeldUnits = (unsigned)&work->result;
    for (int i = 0; i < 4; i++)
        work->params[i] = (struct KQParam){&work->values[i], 0};  /* 0: the value is sent */
    called = (unsigned)dataSpace;
    gElement->paramTable = &work->call;
    /* Noted before the callee is entered, as it returns to this place. */
    gElement->resumePoint = Called;
    struct DSHeader* callee = PooledKQEntrance(gElement, &(*dataSpace)->entry);
    /* Without an entry address there is nothing to run now, so the clump gives up control. */
    return callee ? callee->entryAddress : 0;
}

static ResumePoint Opened(struct QElement* element)
{
    struct Request* request = &WorkOf()->request;
    target = request->own[8];
    left = Get_rounds();
    Note(2, request->error);
    /* A failed opening leaves no reference to release, but a stop after a good one does. */
    return request->error ? End(element) : IsStopped() ? Release() : Call();
}

static ResumePoint Connected(struct QElement* element)
{
    struct Request* request = &WorkOf()->request;
    const int error = request->error;
    app = error ? 0 : request->own[7];
    Note(1, error);
    if (error || IsStopped())
        return End(element);
    /* The application has been taken out of own[7] above, so the slots are free for the next
       request. */
    for (int i = 0; i < 10; i++)
        request->own[i] = 0;
    FStringToPath(Get_file(), &place);
    request->own[1] = (unsigned)place;
    request->own[4] = (unsigned)gDataSpace->typeMap;
    request->own[5] = TypeOf_target;
    request->own[6] = app;
    return Ask(request, kOpen, Opened);
}

ResumePoint Main(struct QElement* element)
{
    gDataSpace->procs[kProcReset] = (CodeProc)Reset;
    target = called = app = 0;
    block = (unsigned)DSNewPClr(sizeof(struct Work));
    struct Work* work = WorkOf();
    work->total = work->firstError = work->failedStage = 0;
    work->name = 0;
    work->request.own[0] = (unsigned)Get_machine();
    /* The port goes into the upper 16 bits: 80 becomes 0x500000. */
    work->request.own[2] = (unsigned)Get_port() << 16;
    work->request.own[3] = (unsigned)Get_limit();
    return Ask(&work->request, kOpenApplication, Connected);
}
