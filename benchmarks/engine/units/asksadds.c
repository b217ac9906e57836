/*
 * Calls the target unit by reference with left and 1, checks the sum, and goes on until left is
 * used up, a call fails or the unit is stopped. Main fills one Work block that serves all calls,
 * Call enters the callee's data space, Called judges the answer, and Finish frees the block.
 */
#include "asksadds.h"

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

/* The address is kept as an unsigned number, so it has to fit in one. */
static struct Work* WorkOf(void) { return (struct Work*)block; }

static ResumePoint Finish(int error)
{
    Set_failed(error);
    DSDisposePtr(WorkOf());
    return RunIsDone();
}

static ResumePoint Call(void);

static ResumePoint Called(struct QElement* element)
{
    struct Work* work = WorkOf();
    KQRefFinishNativeCall(Get_target());
    /* left falls only after this check, so it is still the number that was passed: 5 must give 6. */
    if (work->result.error || work->values[2] != left + 1 || IsStopped())
        return Finish(work->result.error ? work->result.error : 1);
    return --left > 0 ? Call() : Finish(0);
}

static inline struct DSHeader* Prepare(int* error)
{
    struct DSHeader** dataSpace = 0;
    *error = KQRefPrepNativeCall(Get_target(), &dataSpace);
    return *error ? 0 : *dataSpace;
}

static ResumePoint Call(void)
{
    struct Work* work = WorkOf();
    int error;
    struct DSHeader* callee = Prepare(&error);
    if (error)
        return Finish(error);
    work->values[0] = left;
    gElement->paramTable = &work->call;
    return EnterDataSpace(callee, Called);
}

ResumePoint Main(struct QElement* element)
{
    block = (unsigned)DSNewPClr(sizeof(struct Work));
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
