/*
 * Grants a record to one clump at a time and queues the others in the record itself, without
 * blocking their threads for the wait. UnitAccess checks the record and passes the request on. A
 * release hands the record straight to a waiting clump, whereas a change of availability empties
 * the whole queue and lets the clumps ask again. The record's mutex guards its tag, holder and
 * waiters; clumps go back to their run queues only after it is released.
 */
#include "exec/systems/UnitAccess.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"
#include <utility>

static bool IsUnitAccessRecord(OrNull<const UnitAccessRec*> record)
{
    if (record && (record->tag == kUnitAccessible || record->tag == kUnitNotAccessible))
        return true;
    DBG_REPORT(kDWarn, "bad Unit Access Record pointer " << static_cast<const void*>(record) << "("
                                                         << DbgFmtQuadChar(record ? record->tag : 0) << ")");
    return false;
}

// Needs a clump that has run before, since its last runner determines the system.
static void RunAgain(QElement* clump) { EnqESystemRunQ(clump->runner->system, clump); }

// Changes the record, then runs the clumps that waited for the change. They run only after the lock is released,
// because that may call observers.
template <class Change> static void ChangeAndRunAll(UnitAccessRec* record, Change change)
{
    // A list of its own, because an element can be in only one list and has to leave the waiters
    // under the lock.
    ExecQ waited;
    {
        ThMutexHolder lock(record->rightsMutex);
        change();
        while (QElement* clump = DeqUnprotected(record->waiters))
            EnQUnprotected(&waited, clump);
    }
    while (QElement* clump = DeqUnprotected(&waited))
        RunAgain(clump);
}

UnitAccessRec* NewUnitAccessRecord(uint32_t size)
{
    auto record = size < sizeof(UnitAccessRec) ? nullptr : static_cast<UnitAccessRec*>(DSNewPClr(size));
    if (!record)
        return nullptr;
    // Set before the next steps can fail, because DisposeUnitAccessRecord ignores a record without
    // a valid tag.
    record->tag = kUnitAccessible;
    record->reentryAllowed = 1;
    if (!CreateExecQ(&record->waiters, kExecQLevels) && !ThMutexCreate(&record->rightsMutex, "UnitRights"))
        return record;
    DisposeUnitAccessRecord(record);
    return nullptr;
}

void DisposeUnitAccessRecord(UnitAccessRec* record)
{
    if (!IsUnitAccessRecord(record))
        return;
    DisposeExecQ(record->waiters);
    ThMutexDestroy(record->rightsMutex);
    *record = {};
    DSDisposePtr(record);
}

void SetUnitAccessAvailable(UnitAccessRec* record, bool available)
{
    if (IsUnitAccessRecord(record))
        ChangeAndRunAll(record, [=] {
            // A later release by the former holder then finds another holder or none, and changes
            // nothing.
            record->holder = nullptr;
            record->tag = available ? kUnitAccessible : kUnitNotAccessible;
        });
}

void WakeUnitAccessWaiters(UnitAccessRec* record)
{
    if (IsUnitAccessRecord(record))
        ChangeAndRunAll(record, [] {});
}

// Returns kUnitAccessQueued if the clump has to wait.
static UnitAccessAnswer TryAcquire(UnitAccessRec* record, QElement* clump)
{
    // Granted without becoming the holder, so that the clump can go on to its end instead of
    // waiting. Its release then has no effect.
    if (clump->isBeingStopped)  // a reset is stopping it
        return kUnitAccessGranted;
    if (record->tag == kUnitNotAccessible)
        return kUnitAccessRefused;
    // Repeated grants to the holder aren't counted: after two of them, a single release gives the
    // record away.
    if (record->holder && !(record->holder == clump && record->reentryAllowed))
        return kUnitAccessQueued;
    record->holder = clump;
    return kUnitAccessGranted;
}

static UnitAccessAnswer Acquire(UnitAccessRec* record, QElement* clump)
{
    int32_t answer;
    {
        ThMutexHolder lock(record->rightsMutex);
        answer = TryAcquire(record, clump);
    }
    if (answer != kUnitAccessQueued)
        return UnitAccessAnswer(answer);
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, clump);
    {
        ThMutexHolder lock(record->rightsMutex);
        // The record may have been released while the observers were told. Trying again under the
        // lock that also covers the queuing ensures that no release falls in between.
        answer = TryAcquire(record, clump);
        if (answer == kUnitAccessQueued)
            EnQUnprotected(record->waiters, clump);
    }
    if (answer != kUnitAccessQueued)  // the clump no longer has to wait, and runs again at once
        RunAgain(clump);
    // Returned even if the second try didn't queue the clump here: it is in a run queue by then,
    // so the caller must not simply continue with it.
    return kUnitAccessQueued;
}

static UnitAccessAnswer Release(UnitAccessRec* record, const QElement* clump)
{
    QElement* next = nullptr;
    {
        ThMutexHolder lock(record->rightsMutex);
        // The next holder is entered before it runs, so no newcomer can get in first. Without
        // waiters, the holder becomes null.
        if (record->holder == clump)
            record->holder = next = DeqUnprotected(record->waiters);
    }
    if (next)
        RunAgain(next);
    return kUnitAccessRefused;
}

static UnitAccessAnswer Cancel(UnitAccessRec* record, QElement* clump)
{
    {
        ThMutexHolder lock(record->rightsMutex);
        // If a release has already dequeued the clump, this fails, and the clump isn't queued to
        // run a second time.
        if (!RemQUnprotected(record->waiters, clump))
            return kUnitAccessRefused;
    }
    RunAgain(clump);
    return kUnitAccessCancelled;
}

UnitAccessAnswer UnitAccess(UnitAccessRec* record, QElement* clump, UnitAccessFn fn) noexcept
{
    if (!IsUnitAccessRecord(record))
        return kUnitAccessRefused;
    switch (fn) {
    case kUnitAccessAcquire: return Acquire(record, clump);
    case kUnitAccessRelease: return Release(record, clump);
    case kUnitAccessCancel: return Cancel(record, clump);
    }
    DBG_REPORT(kDWarn, "bad fn in UnitAccess");
    return kUnitAccessRefused;
}
