// Counts the inputs that clumps wait for. Compiled code comes here for every input that a clump gets.
#include "core/DebugStream.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecThreadLoop.h"

// Gives the clump its data space and number. Its code keeps clumps outside the unit's tables. They borrow the number
// of the first clump in the tables, which never runs.
static void Adopt(QElement* clump, const QElement* caller)
{
    clump->dataSpace = caller->dataSpace;
    clump->index = kQEFirstClump;
}

// Counts one input, and returns whether it was the last one.
[[gnu::noinline]] static bool CountInput(QElement* clump, OrNull<const QElement*> caller)
{
    std::atomic_ref<int32_t> missing(clump->shortCount);
    if (missing.load(std::memory_order_relaxed) == 0) {
        DBG_REPORT(kDWarn, "zero shortCount!! in CondSchedClmp()");
        if (!clump->dataSpace && caller)
            Adopt(clump, caller);
        return true;
    }
    std::atomic_thread_fence(std::memory_order_release);  // makes this input visible to the thread that brings the last one
    return missing.fetch_sub(1, std::memory_order_relaxed) == 1;
}

static void TellOfInlineRun(EContext* runner, QElement* clump)
{
    TellObservers(&IExecutionObserver::SyncronizeState, IExecutionObserver::kAfterExit, runner, clump);
    TellObservers<EContext*, QElement*>(&IExecutionObserver::ResumeExecution, runner, clump);
}

static inline CondSchedResult RunInline(EContext* runner, QElement* clump, bool observe, const QElement* caller)
{
    if (observe && clump != caller) {
        clump->runner = runner;
        runner->running = clump;
    }
    return runner->slice ? kRunClumpInline : kRunClumpAndYield;
}

// Leaves the clump to the loop of this thread, which takes it when the caller's clump returns. Returns false if
// another system is to run the clump, or if something more urgent waits.
static bool KeepReady(EContext* runner, const PrEQ* system, QElement* clump, OrNull<const QElement*> caller)
{
    if (!caller || runner->system != system || !runner->keepsReady || runner->ready || runner->running != caller || clump->state)
        return false;
    if (system->queue.top > clump->dataSpace->lookupPriority + 1)
        return false;
    SetDue(clump);
    std::atomic_thread_fence(std::memory_order_release);  // the ticker may move it to another thread
    runner->ready = clump;
    return true;
}

[[gnu::noinline]] static CondSchedResult Schedule(QElement* clump, int32_t systemClass, int32_t enqueue, int32_t observe,
                                                  OrNull<QElement*> caller) noexcept
{
    EContext* runner = (caller ? caller : clump)->runner;
    if (observe)
        TellObservers(&IExecutionObserver::SuspendExecutionAndSync, runner, caller);
    // A count of 1 isn't changed: the clump is ready as it is.
    if (std::atomic_ref(clump->shortCount).load(std::memory_order_relaxed) != 1 && !CountInput(clump, caller))
        return kClumpNotMine;
    std::atomic_thread_fence(std::memory_order_acquire);  // makes the inputs visible that other threads have brought
    if (!enqueue) {
        if (observe)
            TellOfInlineRun(runner, clump);
        return RunInline(runner, clump, observe, caller);
    }
    PrEQ* system = systemClass == -1 ? ESystemOf(clump) : GetESystem(ESystemIndexFor(clump->dataSpace->lookupPriority, systemClass));
    if (!runner || !KeepReady(runner, system, clump, caller))
        EnqESystemRunQ(system, clump);
    return kClumpNotMine;
}

CondSchedResult CondSchedClmp(QElement* clump, int32_t systemClass, Bool32 enqueue, Bool32 observe, OrNull<QElement*> caller) noexcept
{
    // Each call of a unit comes here for its first clump, which waits for no other input.
    const bool isPlain = !enqueue && caller && std::atomic_ref(clump->shortCount).load(std::memory_order_relaxed) == 1 && !ExecObserverDispatcher::HasObservers();
    if (!isPlain)
        return Schedule(clump, systemClass, enqueue, observe, caller);
    std::atomic_thread_fence(std::memory_order_acquire);
    return RunInline(caller->runner, clump, observe, caller);
}
