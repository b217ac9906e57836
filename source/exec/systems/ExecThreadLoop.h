// The scheduler. Clumps become ready when their inputs have arrived, and threads run them.
#pragma once
#include "exec/systems/EContext.h"
#include "exec/systems/QElement.h"

enum CondSchedResult : int32_t {
    kClumpNotMine = 0,      // the clump still waits for inputs, or is queued
    kRunClumpInline = 1,    // the caller continues with the clump's code
    kRunClumpAndYield = 2,  // the same, but the time slice is over: return to the scheduler at the next yield point
};

// Call when an input of the clump has arrived; compiled code does so very often. systemClass tells
// on which system to queue the clump; -1 stands for that of its data space. With enqueue 0, the
// caller offers to run the clump inline. caller is the clump that is running.
extern "C" CondSchedResult CondSchedClmp(QElement* clump, int32_t systemClass, Bool32 enqueue, Bool32 observe,
                                         OrNull<QElement*> caller) noexcept;

// Runs clumps on the calling thread, to which the context must belong. If `wait` is set, returns when
// the context is no longer alive or its synchronous clump has finished. Otherwise returns when no
// clump is ready, or when the start-up thread has events to handle or has run clumps for long enough.
int32_t ExecThreadLoop(EContext* runner, bool wait);

QElement* QEFromIdx(DSHeader* dataSpace, uint32_t clumpIndex);  // null if the data space has no clump of this number

// Call when the clump starts a wait that always ends by a wake-up from the object it waits for,
// even if the clump is stopped. The clump's code may have marked it as suspended; then a reset
// would wake it a second time, and it would run twice.
inline void LeaveWakingToWait(OrNull<QElement*> clump)
{
    if (clump && clump->state == kQESuspended)
        clump->state = clump->index < kQEFirstClump ? kQEBusy : kQEIdle;
}

// Returns the address of a byte that becomes 1 when the clump has to end; null without a clump.
// Check the byte before a wait, too: it may become 1 just before the clump starts to wait, when it
// can't be woken yet.
inline const uint8_t* StopMarkOf(OrNull<QElement*> clump) { return clump ? &StoppedFor(*clump).isBeingStopped : nullptr; }
