/*
 * Joins an occurrence and one handler into a restartable delay: starting it arms the handler and
 * gives the occurrence a time, and the callback runs once that time has come.
 */
#include "core/signals/Occurrence.h"
#include "core/times/Clock.h"

void OccurWaitInit(OccurWait* wait) { *wait = {}; }

MgErr OccurWaitCreate(OccurWait* wait, OccurProc proc, OrNull<void*> argument)
{
    if (!proc)
        return kArgErr;
    if (wait->created)
        return kNoErr;
    wait->occurrence = AllocOccur();
    wait->handler = wait->occurrence ? AllocOccurHdlr(wait->occurrence, proc, argument) : 0;
    if (!wait->handler) {
        // Only the occurrence may exist at this point. Dispose frees what there is and zeroes the
        // record.
        OccurWaitDispose(wait);
        return kMemErr;
    }
    wait->created = 1;
    return kNoErr;
}

MgErr OccurWaitStart(OccurWait* wait, int32_t delayMsOrCancel)
{
    if (!wait->created)
        return kNoOccurWaitErr;
    OccurWaitCancel(wait);
    if (delayMsOrCancel < 0)
        return kNoErr;
    // Arm before setting the time. This call ignores earlier settings, so if the occurrence came
    // due before it, the callback would never run.
    MgErr err = OnOccurrence(wait->handler, 1);
    return err ? err : OccurAtTime(wait->occurrence, MilliSecs() + delayMsOrCancel);
}

// The record owns the occurrence. So these calls can fail only if there is nothing to cancel or free.

void OccurWaitCancel(OccurWait* wait)
{
    if (!wait->created)
        return;
    (void)CancelOnOccur(wait->handler);
    (void)CancelOccurAtTime(wait->occurrence);
}

void OccurWaitDispose(OccurWait* wait)
{
    OccurWaitCancel(wait);
    if (wait->handler)
        (void)DeallocOccurHdlr(wait->handler);
    if (wait->occurrence)
        (void)DeallocOccur(wait->occurrence);
    OccurWaitInit(wait);
}
