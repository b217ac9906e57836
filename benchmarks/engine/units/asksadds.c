#include "asksadds.h"

void* RT_ROUTINE(17, 3)(unsigned size);
int RT_ROUTINE(17, 1)(void* pointer);
int RT_ROUTINE(1, 149)(unsigned ref, struct DSHeader*** dataSpace);
int RT_ROUTINE(1, 152)(unsigned ref);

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
    Set_failed(error);
    RT_ROUTINE(17, 1)(WorkOf());
    return RunIsDone();
}

static ResumePoint Call(void);

static ResumePoint Called(struct QElement* element)
{
    struct Work* work = WorkOf();
    RT_ROUTINE(1, 152)(Get_target());
    if (work->result.error || work->values[2] != left + 1 || IsStopped())
        return Finish(work->result.error ? work->result.error : 1);
    return --left > 0 ? Call() : Finish(0);
}

static ResumePoint Call(void)
{
    struct Work* work = WorkOf();
    struct DSHeader** dataSpace = 0;
    const int error = RT_ROUTINE(1, 149)(Get_target(), &dataSpace);
    if (error)
        return Finish(error);
    work->values[0] = left;
    gElement->paramTable = &work->call;
    gElement->resumePoint = Called;
    struct DSHeader* callee = RT_ROUTINE(1, 23)(gElement, &(*dataSpace)->entry);
    return callee ? callee->entryAddress : 0;
}

ResumePoint Main(struct QElement* element)
{
    block = (unsigned)RT_ROUTINE(17, 3)(sizeof(struct Work));
    struct Work* work = WorkOf();
    left = Get_rounds();
    work->values[1] = 1;
    work->result.error = 0;
    work->result.ref = Get_target();
    work->call.tag = kKQParamTableTag;
    work->call.count = 3;
    work->call.keepsHeldUnits = (unsigned)&work->result;
    for (int i = 0; i < 3; i++)
        work->params[i] = (struct KQParam){&work->values[i], 0};
    return Call();
}
