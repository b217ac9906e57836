#include "ValueNode.h"
#include "shared.h"

struct Node {
    struct ValueNode it;
    int own, left;
    unsigned waiter;
};

static ResumePoint Count(struct QElement* element, int which);
ResumePoint One(struct QElement* element) { return Count(element, 0); }
ResumePoint Other(struct QElement* element) { return Count(element, 1); }

static ResumePoint Unlock(struct QElement* element, int which)
{
    struct Node* node = (struct Node*)block + which;
    DataValueReferenceUnlock(&node->it, element);
    if (--node->left > 0 && !IsStopped())
        return Count(element, which);
    if (node->it.failure)
        Set_error(node->it.failure);
    if (__atomic_sub_fetch(&busy, 1, __ATOMIC_ACQ_REL))
        return 0;
    int total = 0;
    const int error = DeleteDataValueReference(gDataSpace, &refnum, &total, TypeOf_shared);
    if (error)
        Set_error(error);
    Set_total(total);
    DSDisposePtr((void*)block);
    return RunIsDone();
}
static ResumePoint UnlockOne(struct QElement* element) { return Unlock(element, 0); }
static ResumePoint UnlockOther(struct QElement* element) { return Unlock(element, 1); }

static ResumePoint Count(struct QElement* element, int which)
{
    struct Node* node = (struct Node*)block + which;
    element->resumePoint = which ? Other : One;
    if (!DataValueReferenceLock(&node->it, element, &node->it.failure, 0))
        return 0;
    ++*(int*)node->it.value;
    if (!node->waiter)
        node->waiter = NewWaiter(0);
    return WaitFor(node->waiter, 1, which ? UnlockOther : UnlockOne);
}

ResumePoint Main(struct QElement* element)
{
    shared = 0;
    Set_error(NewDataValueReference(gDataSpace, &refnum, &shared, TypeOf_shared));
    block = (unsigned)DSNewPClr(2 * sizeof(struct Node));
    if (!block)
        return StopWith(kNoMemory, 0);
    busy = 2;
    for (int i = 0; i < 2; i++) {
        struct Node* node = (struct Node*)block + i;
        PrepareValueNode(&node->it, refnum, TypeOf_shared, &node->own);
        node->left = Get_rounds();
    }
    Start_One();
    Start_Other();
    return 0;
}
