#include "exec/dataspace/KQEntryRec.h"
#include "core/threads/ThMutex.h"
#include "exec/systems/ExecQ.h"
#include <new>

static MgErr MakeWaitingPlace(KQEntryRec* entry, bool isSubroutine)
{
    if (!isSubroutine)
        return CreateExecQ(&entry->waitQueue, kExecQLevels);
    entry->busy = new (std::nothrow) int32_t(0);
    return entry->busy ? kNoErr : kMemErr;
}

MgErr InitKQEntryRec(KQEntryRec* entry, bool withMessageLock, bool isSubroutine)
{
    *entry = {};
    entry->tag = kKQEntryRecTag;
    MgErr err = ThMutexCreate(&entry->rights, "dsRights");
    if (!err && withMessageLock)
        err = ThMutexCreate(&entry->messageLock, "dsMessageLock");
    if (!err)
        err = MakeWaitingPlace(entry, isSubroutine);
    if (err)
        DisposeKQEntryRec(entry);
    return err;
}

// Returns whether the entry's busy word is a wait queue: a plain busy word is 0 or 1.
static bool HasWaitQueue(const KQEntryRec* entry) { return entry->busy && QuadChar(*entry->busy) == kExecQTag; }

void DisposeKQEntryRec(KQEntryRec* entry)
{
    ThMutexDestroy(entry->rights);
    ThMutexDestroy(entry->messageLock);
    if (HasWaitQueue(entry))
        DisposeExecQ(entry->waitQueue);
    else
        delete entry->busy;
    *entry = {};
}
