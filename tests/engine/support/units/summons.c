/*
 * Calls a unit through a reference, with a call record built by hand. Main prepares the record and
 * returns the entry of the callee as the next step; Called goes on afterwards, takes the count and
 * frees the record. target and block keep the reference and the record from one step to the other.
 */
#include "summons.h"

/* The record of the call, in memory of its own. */
struct Call {
    struct KQParamTable table;
    struct KQParam params[1];
    int count;
};

static ResumePoint Called(struct QElement* element)
{
    struct Call* call = (struct Call*)block;
    KQRefFinishNativeCall(target);
    Set_count(call->count);
    DSDisposePtr(call);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    struct DSHeader** dataSpace = 0;
    unsigned** several = (unsigned**)Get_several();
    target = Get_callee();
    /* The array starts with its length, so word 1 is the first reference. An empty array leaves
       target at 0. */
    if (!target && several && (*several)[0])
        target = (*several)[1];
    Set_count(0);
    Set_error(KQRefPrepNativeCall(target, &dataSpace));
    if (!dataSpace)
        return RunIsDone();
    struct Call* call = (struct Call*)DSNewPClr(sizeof *call);
    block = (unsigned)call;
    call->table.tag = kKQParamTableTag;
    call->table.count = 1;
    /* The callee writes its result straight into the record, which therefore has to live until
       Called has read it. 4 is the size of count. */
    call->params[0] = (struct KQParam){&call->count, 4};
    gElement->paramTable = &call->table;
    gElement->resumePoint = Called;
    struct DSHeader* callee = PooledKQEntrance(gElement, &(*dataSpace)->entry);
    return callee ? callee->entryAddress : 0;
}
