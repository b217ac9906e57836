// The record with which a clump waits for a queue or a notifier. It lies in the clump's data space, where compiled code
// reads the results. It is used for one wait after the other. Whoever ends a wait puts the clump back on its run queue.
//
// The clump's thread owns the record, except while the record is on a list of waiters: then the record's lock guards it,
// because a wait for several notifiers can end through each of them at the same moment.
#pragma once
#include "core/Int32Array.h"
#include "core/signals/Occurrence.h"
#include "core/threads/Lock.h"
#include "core/threads/ThMutex.h"
#include "exec/systems/QElement.h"
#include <cstddef>

enum RelaunchState : int32_t;

struct RelaunchData {
    RelaunchState state;          // kWaiting or kRelaunched
    uint32_t occurrence;          // used for the time-out; also identifies the waiter on every list
    uint32_t handler;             // calls the node's time-out routine with this record
    QElement* clump;            // null if there is nothing to run
    int32_t unsatisfied;          // 0 if the clump got what it waited for
    int32_t invalidated;          // not 0 if the queue, notifier or refnum no longer exists
    Int32ArrayHandle keys;        // the refnums of a wait for several notifiers, or null
    uint32_t key;                 // the refnum that the clump waits for; after the wait, the one that ended it
    void* destination;            // null if no data are wanted
    int32_t preview;              // not 0 if the clump takes a copy and leaves the original
    int32_t mustSuspend;          // not 0 if the last call made the clump wait
    ThMutex lock;
    uint32_t sequence;            // number of the notification received; kLetIn means that there is room for the element
    uint32_t nodeWords[2];        // for compiled code only
};
static_assert(sizeof(RelaunchData) == 60 && offsetof(RelaunchData, key) == 28 && offsetof(RelaunchData, lock) == 44);

enum RelaunchState : int32_t { kWaiting, kRelaunched };
constexpr uint32_t kLetIn = 0xFFFFFFFF;

using TimeOutRoutine = MgErr (*)(RelaunchData* record);

// These always return 0. If a record got no memory, a wait that uses it returns the error. The two node words are for
// compiled code only.
int32_t InitRelaunchData(RelaunchData* record, OrNull<QElement*> clump, uint32_t refnumOrNone, Bool32 preview, TimeOutRoutine timedOut,
                         OrNull<void*> destinationToKeep, uint32_t nodeWord0, uint32_t nodeWord1);
int32_t UninitRelaunchData(OrNull<RelaunchData*> record);

using EndLock = Lock<"end of a waiter's record">;

// Prevents a waiting clump's record from being deleted while this object exists. Converts to false if the record is deleted
// already: a program may delete its record while the record is still on the lists of other notifiers that it waited for.
// Take the record's own lock after this one.
class LiveRecord {
public:
    explicit LiveRecord(uint32_t occurrence);
    explicit operator bool() const { return m_isThere; }

private:
    const std::lock_guard<EndLock> m_holder;
    const bool m_isThere;
};

// Prepares the record for the next wait. Call without holding a lock: this waits until a time-out of the last wait has
// finished. `keys` are the refnums of several notifiers, and must not change while the clump waits.
void ResetRelaunchData(RelaunchData* record, OrNull<QElement*> clump, uint32_t refnumOrNone, bool preview, OrNull<void*> destinationToKeep,
                       OrNull<Int32ArrayHandle> keysToKeep);
