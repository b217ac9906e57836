// Compiled code comes here for every input that a clump gets.
#include "core/DebugStream.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecThreadLoop.h"

// Where the code has a clump, the unit's tables have none: they are not the code's own.
static void StopStranger(const QElement* caller)
{
    if (caller)
        CodeErrorStopMsg(caller->dataSpace->owner, 0, kCorruptErr, caller->dataSpace->unit);
}

// Whether that was the last one.
[[gnu::noinline]] static bool CountInput(QElement* element, const QElement* caller)
{
    std::atomic_ref<int32_t> missing(element->shortCount);
    if (missing.load(std::memory_order_relaxed) == 0) {
        DBG_REPORT(kDWarn, "zero shortCount!! in CondSchedClmp()");
        if (!element->dataSpace)
            StopStranger(caller);
        return element->dataSpace;
    }
    std::atomic_thread_fence(std::memory_order_release);  // this input, for whoever brings the last one
    return missing.fetch_sub(1, std::memory_order_relaxed) == 1;
}

static void TellOfInlineRun(EContext* context, QElement* element)
{
    TellObservers(&IExecutionObserver::SyncronizeState, IExecutionObserver::kAfterExit, context, element);
    TellObservers<EContext*, QElement*>(&IExecutionObserver::ResumeExecution, context, element);
}

static int32_t RunInline(EContext* context, QElement* element, int32_t observe, const QElement* caller)
{
    if (observe)
        TellOfInlineRun(context, element);
    if (observe && element != caller) {
        element->context = context;
        context->running = element;
    }
    return context->slice ? kRunClumpInline : kRunClumpAndYield;
}

// Leaves the element to the loop of this thread, which takes it when the caller's clump returns. Only when the
// thread's own system is to run it, and nothing more urgent waits there.
static bool KeepReady(EContext* context, const PrEQ* system, QElement* element, const QElement* caller)
{
    if (!caller || context->system != system || !context->keepsReady || context->ready || context->running != caller || element->state)
        return false;
    if (system->queue.top > element->dataSpace->lookupPriority + 1)
        return false;
    std::atomic_thread_fence(std::memory_order_release);  // the ticker may take it to another thread
    context->ready = element;
    return true;
}

int32_t CondSchedClmp(QElement* element, int32_t systemClass, int32_t enqueue, int32_t observe, QElement* caller) noexcept
{
    EContext* context = (caller ? caller : element)->context;
    if (observe)
        TellObservers(&IExecutionObserver::SuspendExecutionAndSync, context, caller);
    // A count of 1 stays: the clump is ready as it is.
    if (std::atomic_ref(element->shortCount).load(std::memory_order_relaxed) != 1 && !CountInput(element, caller))
        return kClumpNotMine;
    std::atomic_thread_fence(std::memory_order_acquire);  // the inputs that others have brought
    if (!enqueue)
        return RunInline(context, element, observe, caller);
    PrEQ* system = systemClass == -1 ? ESystemOf(element) : GetESystem(ESystemIndexFor(element->dataSpace->lookupPriority, systemClass));
    if (!context || !KeepReady(context, system, element, caller))
        EnqESystemRunQ(system, element);
    return kClumpNotMine;
}
