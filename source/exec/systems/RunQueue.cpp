// Run queues: what their lock guards, and how waiting threads hear of it.
#include "core/DebugStream.h"
#include "core/signals/Occurrence.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"
#include <algorithm>
#include <mutex>
#include <utility>

// Threads that wait. Each queued element wakes one, which then looks into the queue at least once: so nothing stays
// there while a thread is idle. All of this under the lock.
//
// One that runs a unit for outside code, inside of a clump, is woken last, and takes only what that unit needs, if another has taken its place.
// Else that clump could end only after what the thread has taken on meanwhile.

static void JoinIdle(PrEQ* system, EContext* context)
{
    EContext** link = &system->idle;
    while (context->synchronous && *link)
        link = &(*link)->nextIdle;
    context->nextIdle = std::exchange(*link, context);
    context->isIdle = true;
}

bool HasToRest(const EContext* context) { return !context->synchronous && context->standIn > context->system->calling; }

static bool MayRun(const EContext* context, const QElement* element)
{
    return !element || (!HasToRest(context) && (!context->isReplaced || WorksFor(element, context->synchronous)));
}

// Null stands for no element: any will do.
static EContext* TakeIdle(PrEQ* system, const QElement* element)
{
    EContext** link = &system->idle;
    while (*link && !MayRun(*link, element))
        link = &(*link)->nextIdle;
    EContext* const context = *link;
    if (context) {
        *link = context->nextIdle;
        context->isIdle = false;
        context->isComing = !context->synchronous;
        system->coming += context->isComing;
    }
    return context;
}

static bool LeavesToOthers(const PrEQ* system, const EContext* context)
{
    return HasToRest(context) || (context->synchronous && !context->isReplaced && system->queue.count <= system->coming);
}

static const QElement* OwnRun(const EContext* context) { return context->isReplaced ? context->synchronous : nullptr; }

// What wakes a thread for another reason leaves it in the list.
static void LeaveIdle(PrEQ* system, EContext* context)
{
    if (!context->isIdle)
        return;
    EContext** link = &system->idle;
    while (*link != context)
        link = &(*link)->nextIdle;
    *link = context->nextIdle;
    context->isIdle = false;
}

// Without the lock from here on.

static void Wake(EContext* idle)
{
    if (idle)
        ThEventSignal(idle->event);
}

void SignalESystemThreads(PrEQ* system, int32_t all)
{
    if (all) {
        for (EContext* context : system->Contexts())
            if (context->started)
                ThEventSignal(context->event);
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

void FireESystemOccurrences(EContext* context)
{
    PrEQ* system = context->system;
    if (system->queue.top & ExecQ::kAttention) {
        std::lock_guard lock(system->lock);
        system->queue.top = system->queue.Top();
    }
    ProcessOccurrences(context->occurrenceGroup);
}

void EnqESystemRunQ(PrEQ* system, QElement* element)
{
    TellObservers(&IExecutionObserver::EnqueuedElement, element);
    system->lock.lock();
    EnQUnprotected(&system->queue, element);
    EContext* idle = TakeIdle(system, element);
    const bool callHook = system->wakeHook && (idle || system->isUIAway) && !ThIsStartUpThread();  // that looks before it waits
    system->lock.unlock();
    if (callHook)
        system->wakeHook();
    Wake(idle);
}

static bool TakeBackReadyElement(PrEQ* system, QElement* element)
{
    return std::ranges::any_of(system->Contexts(), [element](EContext* context) { return context->ready.Replace(element, nullptr); });
}

int32_t RemESystemRunQ(PrEQ* system, QElement* element)
{
    std::lock_guard lock(system->lock);
    return RemQUnprotected(&system->queue, element) || TakeBackReadyElement(system, element);
}

void ReleaseReadyElement(EContext* context)
{
    if (!context->ready)
        return;
    QElement* element = context->ready.Exchange(nullptr);
    std::atomic_thread_fence(std::memory_order_acquire);  // the caller may be another thread
    if (element)
        EnqESystemRunQ(context->system, element);
}

// It runs callbacks first, and nobody knows how long they take: so it isn't among those who wait or come.
static void SendOther(PrEQ* system, EContext* context)
{
    system->lock.lock();
    LeaveIdle(system, context);
    const bool wasComing = std::exchange(context->isComing, false);
    system->coming -= wasComing;
    EContext* const other = wasComing && system->queue.Top() ? TakeIdle(system, FirstUnprotected(&system->queue)) : nullptr;
    system->lock.unlock();
    Wake(other);
}

static QElement* TakeNext(PrEQ* system, EContext* context)
{
    return std::exchange(context->othersFirst, false) ? DeqInPlaceOfSubroutine(&system->queue, context->filter)
                                                      : DeqExecQFiltered(&system->queue, context->filter, OwnRun(context));
}

QElement* DeqExecQ(PrEQ* system, int32_t wait, EContext* context)
{
    for (;;) {
        if (QEFinished(context->synchronous))
            context->alive = 0;
        system->lock.lock();
        LeaveIdle(system, context);
        system->coming -= std::exchange(context->isComing, false);
        const bool alive = context->alive;
        QElement* element = alive && !LeavesToOthers(system, context) ? TakeNext(system, context) : nullptr;
        const bool mustWait = alive && !element && wait;
        // Nobody is told of what has occurred since this thread looked last: it isn't idle yet.
        const bool occurred = system->queue.top & ExecQ::kAttention;
        if (mustWait && !occurred && !HasToRest(context))
            JoinIdle(system, context);
        EContext* heir = (!alive || HasToRest(context)) && system->queue.Top() ? TakeIdle(system, FirstUnprotected(&system->queue)) : nullptr;
        system->lock.unlock();
        Wake(heir);
        if (!mustWait)
            return element;
        context->running = nullptr;
        if (!occurred)
            (void)ThMsgEventWaitAndPump(context->event, context->pauseWord);  // whatever ended the wait, look again
        if (OccurrencesPending(context->occurrenceGroup))
            SendOther(system, context);
        FireESystemOccurrences(context);
    }
}

QElement* YieldExecQ(PrEQ* system, QElement* element, EContext* context)
{
    if (!system->queue.Top())
        return element;
    std::lock_guard lock(system->lock);
    QElement* next = LeavesToOthers(system, context) ? nullptr : RequeueAndDeq(&system->queue, element, context->filter, OwnRun(context));
    return next ? next : element;
}

static PrEQ* PreferredESystem(const DSHeader* dataSpace)
{
    const bool anyClass = dataSpace->prefEClass == -1;
    return GetESystem(anyClass ? ESystemIndexFor(dataSpace->lookupPriority, 1) : dataSpace->systemIndex);
}

PrEQ* ESystemOf(const QElement* element)
{
    const DSHeader* dataSpace = element->dataSpace;
    if (dataSpace->elementSystems) {
        if (PrEQ* own = dataSpace->elementSystems[element->index - 1])
            return own;
        DBG_REPORT(kDWarn, "Ooops....the base runQ element should be initialized");
    }
    // What starts by itself isn't bound to the unit's last caller: that may have been a thread from outside, which serves
    // its system only while it calls.
    const bool isCalled = element->index != kQEGo && element->index != kQEInvariant;
    return isCalled && dataSpace->entry.system ? dataSpace->entry.system : PreferredESystem(dataSpace);
}

void EnQRunQ(QElement* element) noexcept
{
    EnqESystemRunQ(element->context ? element->context->system : ESystemOf(element), element);
}

void EnqPrRunQ(int32_t systemIndex, QElement* element) noexcept
{
    if (!element || (gExecSystemCheckQElements && !QEIsValid(element))) {
        DBG_REPORT(kDWarn, "NULL or bad QE in EnqPrRunQ! qe:" << static_cast<const void*>(element) << ", esIdx:" << systemIndex);
        return;
    }
    if (!IsESystem(systemIndex)) {
        DBG_REPORT(kDWarn, "bad dsExecSystemIndex in EnqPrRunQ! esIdx:" << systemIndex);
        return;
    }
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, element);
    EnqESystemRunQ(GetESystem(systemIndex), element);
}
