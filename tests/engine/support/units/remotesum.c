#include "remotesum.h"

void* RT_ROUTINE(17, 3)(unsigned size);
int RT_ROUTINE(17, 1)(void* pointer);
int RT_ROUTINE(1, 149)(unsigned ref, struct DSHeader*** dataSpace);
int RT_ROUTINE(1, 152)(unsigned ref);

/* What the unit keeps in memory of its own. */
struct Work {
    struct KQParamTable call;
    struct KQParam params[3];
    int values[3];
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
    RT_ROUTINE(17, 1)(WorkOf());
    return RunIsDone();
}

static ResumePoint Called(struct QElement* element)
{
    RT_ROUTINE(1, 152)(Get_target());
    return Finish(WorkOf()->result.error);
}

ResumePoint Main(struct QElement* element)
{
    block = (unsigned)RT_ROUTINE(17, 3)(sizeof(struct Work));
    struct Work* work = WorkOf();
    work->values[0] = Get_left();
    work->values[1] = Get_right();
    work->values[2] = 0;
    work->result.error = 0;
    work->result.ref = Get_target();
    struct DSHeader** dataSpace = 0;
    const int error = RT_ROUTINE(1, 149)(Get_target(), &dataSpace);
    if (error)
        return Finish(error);
    work->call.tag = kKQParamTableTag;
    work->call.count = 3;
    work->call.keepsHeldUnits = (unsigned)&work->result;
    for (int i = 0; i < 3; i++)
        work->params[i] = (struct KQParam){&work->values[i], 0};  /* 0: it travels */
    gElement->paramTable = &work->call;
    gElement->resumePoint = Called;
    struct DSHeader* callee = RT_ROUTINE(1, 23)(gElement, &(*dataSpace)->entry);
    return callee ? callee->entryAddress : 0;
}
