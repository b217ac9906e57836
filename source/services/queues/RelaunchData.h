// With what a clump waits for a queue or a notifier. The record lies in the clump's data space, and compiled code reads the
// results there. It serves one wait after the other; whoever ends a wait puts the clump back on its run queue.
//
// The clump's thread owns the record, but for the time from its listing to its wake: then its lock guards it, since a wait for
// several notifiers can end through each of them at the same moment.
#pragma once
#include "core/Int32Array.h"
#include "core/signals/Occurrence.h"
#include "core/threads/Lock.h"
#include "core/threads/ThMutex.h"
#include "exec/systems/QElement.h"
#include <cstddef>

// The refnums of several notifiers. It stays as it is for as long as the clump waits.
using HeldKeys = Int32ArrayHandle;

enum RelaunchState : int32_t;

struct RelaunchData {
    RelaunchState state;          // kWaiting or kRelaunched
    uint32_t occurrence;          // for the time-out; also the waiter's number on every list
    uint32_t handler;             // calls the time-out routine that the node names, with this record
    QElement* clump;            // the clump; null: there is nothing to run
    int32_t unsatisfied;          // 0: it got what it waited for
    int32_t invalidated;          // other than 0: the queue, the notifier or the refnum has gone
    Int32ArrayHandle keys;        // the refnums of a wait for several notifiers, or null
    uint32_t key;                 // the refnum that it waits through; after the wake, the one that ended the wait
    void* destination;            // null: it wants no data
    int32_t preview;              // it takes a copy
    int32_t mustSuspend;          // the last call let the clump wait
    ThMutex lock;
    uint32_t sequence;            // of the notification handed over; kLetIn: there is room for its element
    uint32_t nodeWords[2];        // compiled code's own
};
static_assert(sizeof(RelaunchData) == 60 && offsetof(RelaunchData, key) == 28 && offsetof(RelaunchData, lock) == 44);

enum RelaunchState : int32_t { kWaiting, kRelaunched };
constexpr uint32_t kLetIn = 0xFFFFFFFF;

using TimeOutRoutine = MgErr (*)(RelaunchData* record);

// These always answer 0: a wait with a record that got no memory says so.
int32_t InitRelaunchData(RelaunchData* record, OrNull<QElement*> clump, uint32_t refnumOrNone, Bool32 preview, TimeOutRoutine timedOut,
                         OrNull<void*> destinationToKeep, uint32_t nodeWord0, uint32_t nodeWord1);  // the last two: compiled code's own
int32_t UninitRelaunchData(OrNull<RelaunchData*> record);

using EndLock = Lock<"end of a waiter's record">;

// A program may go without taking its record off the lists of all the notifiers it waited for. Who finds one on a list looks by its
// occurrence whether it is still there, and meanwhile it doesn't end. The record's own lock comes after this.
class LiveRecord {
public:
    explicit LiveRecord(uint32_t occurrence);
    explicit operator bool() const { return m_isThere; }

private:
    const std::lock_guard<EndLock> m_holder;
    const bool m_isThere;
};

// For the next wait. Hold no lock: it lets the time-out of the last one finish.
void ResetRelaunchData(RelaunchData* record, OrNull<QElement*> clump, uint32_t refnumOrNone, bool preview, OrNull<void*> destinationToKeep,
                       OrNull<HeldKeys> keys);
