// The scheduler: clumps become ready when their inputs have arrived, and threads run them.
#pragma once
#include "exec/systems/EContext.h"
#include "exec/systems/QElement.h"

enum CondSchedResult : int32_t {
    kClumpNotMine = 0,    // it still waits for inputs, or is queued
    kRunClumpInline = 1,  // the caller goes on with its code
    kRunClumpAndYield = 2,  // the same, but the time slice is over: return to the scheduler at the next yield point
};

// An input of the clump has arrived. The class is that of the system it is queued on, -1: its data space's.
// Enqueue 0 asks to run it inline; the caller is the clump that runs. Compiled code calls this all the time.
extern "C" CondSchedResult CondSchedClmp(QElement* clump, int32_t systemClass, Bool32 enqueue, Bool32 observe,
                                         OrNull<QElement*> caller) noexcept;

// Runs clumps on the calling thread, which the context belongs to. Waiting: until the context is no longer alive, or its
// synchronous clump has finished. Else: until nothing is ready, or the start-up thread has events to handle.
int32_t ExecThreadLoop(EContext* runner, bool wait);

QElement* QEFromIdx(DSHeader* dataSpace, uint32_t clumpIndex);  // null: the data space has none of that number

// Call as the clump begins a wait whose owner wakes it in any case, also when it is stopped. Its code may have marked it as suspended: a reset
// would then wake it, too, and it would run twice.
inline void LeaveWakingToWait(OrNull<QElement*> clump)
{
    if (clump && clump->state == kQESuspended)
        clump->state = clump->index < kQEFirstClump ? kQEBusy : kQEIdle;
}

// Set to 1 once the clump has to end, which may be just before its wait, where nobody could wake it yet. Null: there is none.
inline const uint8_t* StopMarkOf(OrNull<QElement*> clump) { return clump ? &StoppedFor(*clump).isBeingStopped : nullptr; }
