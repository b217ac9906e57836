// Run queues: what their lock guards, and how waiting threads are woken.
#include "core/DebugStream.h"
#include "core/signals/Occurrence.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"
#include <algorithm>
#include <mutex>
#include <utility>

// Adds a thread to the list of waiting threads. Call under the lock. Each queued clump wakes one of them, which then
// looks into the queue at least once: so no clump stays there while a thread is idle.
//
// A thread that runs a unit for outside code, inside of a clump, is woken last. If another thread has taken its
// place, it takes only clumps that this unit needs: otherwise the outer clump could end only after all that the
// thread has taken on meanwhile.

static void JoinIdle(PrEQ* system, EContext* runner)
{
    EContext** link = &system->idle;
    while (runner->synchronous && *link)
        link = &(*link)->nextIdle;
    runner->nextIdle = std::exchange(*link, runner);
    runner->isIdle = true;
}

bool HasToRest(const EContext* runner) { return !runner->synchronous && runner->standIn > runner->system->calling; }

static bool MayRun(const EContext* runner, OrNull<const QElement*> clump)
{
    return !clump || (!HasToRest(runner) && (!runner->isReplaced || WorksFor(clump, runner->synchronous)));
}

// Takes a waiting thread that may run the clump off the list; null stands for any clump. Call under the lock.
static EContext* TakeIdle(PrEQ* system, OrNull<const QElement*> clump)
{
    EContext** link = &system->idle;
    while (*link && !MayRun(*link, clump))
        link = &(*link)->nextIdle;
    EContext* const runner = *link;
    if (runner) {
        *link = runner->nextIdle;
        runner->isIdle = false;
        runner->isComing = !runner->synchronous;
        system->coming += runner->isComing;
    }
    return runner;
}

static bool LeavesToOthers(const PrEQ* system, const EContext* runner)
{
    return HasToRest(runner) || (runner->synchronous && !runner->isReplaced && system->queue.count <= system->coming);
}

static const QElement* OwnRun(const EContext* runner) { return runner->isReplaced ? runner->synchronous : nullptr; }

// Takes the thread off the list if it is still there, as after a wake-up for another reason than a queued clump. Call
// under the lock.
static void LeaveIdle(PrEQ* system, EContext* runner)
{
    if (!runner->isIdle)
        return;
    EContext** link = &system->idle;
    while (*link != runner)
        link = &(*link)->nextIdle;
    *link = runner->nextIdle;
    runner->isIdle = false;
}

// Wakes the thread, if there is one. Call without the lock.

static void Wake(OrNull<EContext*> idle)
{
    if (idle)
        ThEventSignal(idle->event);
}

void SignalESystemThreads(PrEQ* system, bool all)
{
    if (all) {
        for (EContext* runner : system->Contexts())
            if (runner->started)
                ThEventSignal(runner->event);
        return;
    }
    system->lock.lock();
    EContext* idle = TakeIdle(system, FirstUnprotected(&system->queue));
    system->lock.unlock();
    Wake(idle);
}

void ExecSignalProc(void* arg)
{
    auto system = static_cast<PrEQ*>(arg);
    if (system->wakeHook)
        system->wakeHook();
    system->lock.lock();
    EContext* idle = TakeIdle(system, nullptr);
    if (!idle)
        system->queue.top = system->queue.top | ExecQ::kAttention;
    system->lock.unlock();
    Wake(idle);
}

void FireESystemOccurrences(EContext* runner)
{
    PrEQ* system = runner->system;
    if (system->queue.top & ExecQ::kAttention) {
        std::lock_guard lock(system->lock);
        system->queue.top = system->queue.Top();
    }
    ProcessOccurrences(runner->occurrenceGroup);
}

void EnqESystemRunQ(PrEQ* system, QElement* clump)
{
    TellObservers(&IExecutionObserver::EnqueuedElement, clump);
    system->lock.lock();
    SetDue(clump);
    EnQUnprotected(&system->queue, clump);
    EContext* idle = TakeIdle(system, clump);
    // The start-up thread looks into the queue before it waits.
    const bool callHook = system->wakeHook && (idle || system->isUIAway) && !ThIsStartUpThread();
    system->lock.unlock();
    if (callHook)
        system->wakeHook();
    Wake(idle);
}

static bool TakeBackReadyElement(PrEQ* system, QElement* clump)
{
    return std::ranges::any_of(system->Contexts(), [clump](EContext* runner) { return runner->ready.Replace(clump, nullptr); });
}

int32_t RemESystemRunQ(PrEQ* system, QElement* clump)
{
    std::lock_guard lock(system->lock);
    const bool wasDue = RemQUnprotected(&system->queue, clump) || TakeBackReadyElement(system, clump);
    if (wasDue)
        EndDue(clump);
    return wasDue;
}

void ReleaseReadyElement(EContext* runner)
{
    if (!runner->ready)
        return;
    QElement* clump = runner->ready.Exchange(nullptr);
    std::atomic_thread_fence(std::memory_order_acquire);  // this may be called by another thread than the runner's
    if (clump)
        EnqESystemRunQ(runner->system, clump);
}

// Wakes another thread for the queue. This one runs callbacks first, which may take any time, so it counts neither as
// waiting nor as coming.
static void SendOther(PrEQ* system, EContext* runner)
{
    system->lock.lock();
    LeaveIdle(system, runner);
    const bool wasComing = std::exchange(runner->isComing, false);
    system->coming -= wasComing;
    EContext* const other = wasComing && system->queue.Top() ? TakeIdle(system, FirstUnprotected(&system->queue)) : nullptr;
    system->lock.unlock();
    Wake(other);
}

static QElement* TakeNext(PrEQ* system, EContext* runner)
{
    return std::exchange(runner->othersFirst, false) ? DeqInPlaceOfSubroutine(&system->queue, runner->filter)
                                                      : DeqExecQFiltered(&system->queue, runner->filter, OwnRun(runner));
}

QElement* DeqExecQ(PrEQ* system, Bool32 wait, EContext* runner)
{
    for (;;) {
        if (QEFinished(runner->synchronous))
            runner->alive = 0;
        system->lock.lock();
        LeaveIdle(system, runner);
        system->coming -= std::exchange(runner->isComing, false);
        const bool alive = runner->alive;
        QElement* clump = alive && !LeavesToOthers(system, runner) ? TakeNext(system, runner) : nullptr;
        const bool mustWait = alive && !clump && wait;
        // If anything has occurred since this thread looked last, it isn't idle yet: no other thread was told.
        const bool occurred = system->queue.top & ExecQ::kAttention;
        if (mustWait && !occurred && !HasToRest(runner))
            JoinIdle(system, runner);
        EContext* heir = (!alive || HasToRest(runner)) && system->queue.Top() ? TakeIdle(system, FirstUnprotected(&system->queue)) : nullptr;
        system->lock.unlock();
        Wake(heir);
        if (!mustWait)
            return clump;
        runner->running = nullptr;
        if (!occurred)
            (void)ThMsgEventWaitAndPump(runner->event, runner->pauseWord);  // whatever ended the wait, the thread looks again
        if (OccurrencesPending(runner->occurrenceGroup))
            SendOther(system, runner);
        FireESystemOccurrences(runner);
    }
}

QElement* YieldExecQ(PrEQ* system, QElement* clump, EContext* runner)
{
    if (!system->queue.Top())
        return clump;
    std::lock_guard lock(system->lock);
    SetDue(clump);
    QElement* next = LeavesToOthers(system, runner) ? nullptr : RequeueAndDeq(&system->queue, clump, runner->filter, OwnRun(runner));
    return next ? next : clump;
}

static PrEQ* PreferredESystem(const DSHeader* dataSpace)
{
    const bool anyClass = dataSpace->prefEClass == -1;
    return GetESystem(anyClass ? ESystemIndexFor(dataSpace->lookupPriority, 1) : dataSpace->systemIndex);
}

PrEQ* ESystemOf(const QElement* clump)
{
    const DSHeader* dataSpace = clump->dataSpace;
    if (dataSpace->elementSystems) {
        if (PrEQ* own = dataSpace->elementSystems[clump->index - 1])
            return own;
        DBG_REPORT(kDWarn, "Ooops....the base runQ element should be initialized");
    }
    // An element that starts by itself isn't bound to the unit's last caller. That may have been an outside thread,
    // which serves its system only during a call.
    const bool isCalled = clump->index != kQEGo && clump->index != kQEInvariant;
    return isCalled && dataSpace->entry.system ? dataSpace->entry.system : PreferredESystem(dataSpace);
}

void EnQRunQ(QElement* clump) noexcept
{
    EnqESystemRunQ(clump->runner ? clump->runner->system : ESystemOf(clump), clump);
}

void EnqPrRunQ(ESystemIndex systemIndex, QElement* clump) noexcept
{
    if (!clump || (gExecSystemCheckQElements && !QEIsValid(clump))) {
        DBG_REPORT(kDWarn, "NULL or bad QE in EnqPrRunQ! qe:" << static_cast<const void*>(clump) << ", esIdx:" << systemIndex);
        return;
    }
    if (!IsESystem(systemIndex)) {
        DBG_REPORT(kDWarn, "bad dsExecSystemIndex in EnqPrRunQ! esIdx:" << systemIndex);
        return;
    }
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, clump);
    EnqESystemRunQ(GetESystem(systemIndex), clump);
}
