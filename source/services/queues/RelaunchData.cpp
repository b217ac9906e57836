#include "services/queues/RelaunchData.h"
#include "services/queues/Queues.h"
#include <utility>

// Occurrences share 16 locks, so that unrelated programs rarely wait for each other.
static EndLock& EndLockOf(uint32_t occurrence)
{
    static constinit EndLock locks[16];
    return locks[occurrence % std::size(locks)];
}

LiveRecord::LiveRecord(uint32_t occurrence) : m_holder(EndLockOf(occurrence)), m_isThere(IsOccurrence(occurrence)) {}

int32_t InitRelaunchData(RelaunchData* record, OrNull<QElement*> clump, uint32_t refnumOrNone, Bool32 preview, TimeOutRoutine timedOut,
                         OrNull<void*> destinationToKeep, uint32_t nodeWord0, uint32_t nodeWord1)
{
    if (!record)
        return 0;
    *record = {};
    record->nodeWords[0] = nodeWord0;
    record->nodeWords[1] = nodeWord1;
    if (!ThMutexCreate(&record->lock, "relaunch data"))
        record->occurrence = AllocOccur();
    if (record->occurrence)
        record->handler = AllocOccurHdlr(record->occurrence, reinterpret_cast<OccurProc>(reinterpret_cast<void (*)()>(timedOut)), record);
    ResetRelaunchData(record, clump, refnumOrNone, preview, destinationToKeep, nullptr);
    return 0;
}

int32_t UninitRelaunchData(OrNull<RelaunchData*> record)
{
    if (!record)
        return 0;
    if (std::exchange(record->sequence, 0) == kLetIn)
        (void)QueueTimeoutWrite(record);  // the clump never used the room it was given: the next writer gets it
    if (record->handler) {
        (void)CancelOnOccur(record->handler);
        WaitForOccurCallback(record->handler);
        (void)DeallocOccurHdlr(record->handler);
    }
    if (record->occurrence) {
        (void)DeallocOccur(record->occurrence);
        const std::lock_guard whoFoundItIsDone(EndLockOf(record->occurrence));
    }
    ThMutexDestroy(record->lock);
    record->handler = record->occurrence = 0;
    record->lock = nullptr;
    record->keys = nullptr;
    return 0;
}

void ResetRelaunchData(RelaunchData* record, OrNull<QElement*> clump, uint32_t refnumOrNone, bool preview, OrNull<void*> destinationToKeep,
                       OrNull<Int32ArrayHandle> keys)
{
    if (record->mustSuspend) {
        (void)CancelOnOccur(record->handler);
        WaitForOccurCallback(record->handler);  // a time-out that fires just after the wake would end the next wait
        const ThMutexHolder holder(record->lock);  // the thread of another notifier may be reading the record
        record->mustSuspend = 0;
    }
    record->clump = clump;
    record->key = refnumOrNone;
    record->preview = preview;
    record->destination = destinationToKeep;
    record->keys = keys;
    record->state = kWaiting;
    record->unsatisfied = record->invalidated = 0;
    record->sequence = 0;
}
