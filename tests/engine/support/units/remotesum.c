#include "remotesum.h"

/* What the unit keeps in its own memory. */
struct Work {
    struct KQParamTable call;
    struct KQParam params[4];
    int values[4];
    struct {
        unsigned ref, reserved;
        int error;
        unsigned char text[256];
    } result;
};

static struct Work* WorkOf(void) { return (struct Work*)block; }

static ResumePoint Finish(int error)
{
    Set_total(WorkOf()->values[2]);
    Set_error(error);
    DSDisposePtr(WorkOf());
    return RunIsDone();
}

static ResumePoint Called(struct QElement* element)
{
    KQRefFinishNativeCall(Get_target());
    return Finish(WorkOf()->result.error);
}

ResumePoint Main(struct QElement* element)
{
    block = (unsigned)DSNewPClr(sizeof(struct Work));
    struct Work* work = WorkOf();
    work->values[0] = Get_left();
    work->values[1] = Get_right();
    work->values[2] = 0;
    work->result.error = 0;
    work->result.ref = Get_target();
    struct DSHeader** dataSpace = 0;
    const int error = KQRefPrepNativeCall(Get_target(), &dataSpace);
    if (error)
        return Finish(error);
    work->call.tag = kKQParamTableTag;
    work->call.count = 4;
    work->call.keepsHeldUnits = (unsigned)&work->result;
    for (int i = 0; i < 4; i++)
        work->params[i] = (struct KQParam){&work->values[i], 0};  /* 0: the value is sent, if the unit is on another engine */
    gElement->paramTable = &work->call;
    gElement->resumePoint = Called;
    struct DSHeader* callee = PooledKQEntrance(gElement, &(*dataSpace)->entry);
    return callee ? callee->entryAddress : 0;
}
