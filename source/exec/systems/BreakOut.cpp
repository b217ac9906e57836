// What ends time slices: the ticker, and resets, which need every thread to pass through the scheduler.
#include "config/HardWaitBehavior.h"
#include "core/signals/Occurrence.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystemTable.h"
#include "exec/systems/ExecQ.h"
#include <algorithm>

static uint32_t gTicks;
static Shared<int32_t> gResetBreakOut;
static Shared<int32_t> gAllEContextsAwareResetIsOn;

// Returns whether the time slices of such threads are ended. The settings can make the most urgent threads wait by
// themselves; then their slices aren't ended.
static bool IsSliced(const EContext* first)
{
    return !(first->threadLevel == kThCritical && GetHardWaitTimeCritical()) && !(first->threadLevel == kThVeryHigh && GetHardWaitVeryHigh());
}

// Ends as many slices as there is work for other clumps, beginning with another thread each time.
static void EndSlices(std::span<EContext* const> contexts, size_t count)
{
    for (size_t i = 0; i < contexts.size() && count > 0; i++) {
        EContext* runner = contexts[(gTicks + i) % contexts.size()];
        if (!runner->slice)
            continue;
        runner->Interrupt();
        count--;
    }
}

static void TickESystem(PrEQ* system)
{
    std::span<EContext* const> contexts = system->Contexts();
    // Clumps that run for long, or wait somewhere, would hold up those that they have made ready.
    std::ranges::for_each(contexts, ReleaseReadyElement);
    if (!contexts[0]->started || !IsSliced(contexts[0]))
        return;
    const bool occurred = OccurrencesPending(contexts[0]->occurrenceGroup);
    EndSlices(contexts, contexts[0]->breakOutAll ? contexts.size() : system->queue.count + occurred);
}

static void EndAllSlices()
{
    ForEachEContext([](EContext* runner) { runner->Interrupt(); });
}

void ExecBreakOutRoutine()
{
    if (!gExecInitialized)
        return;
    if (gResetBreakOut.Exchange(0)) {
        EndAllSlices();
        return;
    }
    gTicks++;
    ForEachESystem(TickESystem, gESystemsEverUsed);
}

void RequestResetBreakOut()
{
    std::atomic_thread_fence(std::memory_order_release);  // the threads are to see what the caller has just changed
    gResetBreakOut = 1;
}

void SetAllEContextsResetAware(bool on)
{
    ForEachEContext([on](EContext* runner) {
        runner->resetAware = on;
        if (runner->OnUISystem())
            runner->inCode = on ? kInCodeAwareOfReset : kInCode;
    });
}

// Makes all threads check for resets. Events aren't dispatched meanwhile: they could change the unit that a reset has
// begun to look at.
int32_t TurnOnResetAware()
{
    if (gAllEContextsAwareResetIsOn)
        return 1;
    SetAllEContextsResetAware(true);
    EndAllSlices();
    gAllEContextsAwareResetIsOn = 1;
    return 0;
}

int32_t TurnOffResetAware()
{
    if (gAllEContextsAwareResetIsOn.Exchange(0))
        SetAllEContextsResetAware(false);
    return 0;
}

static EContext* FindContextOf(const DSHeader* dataSpace)
{
    EContext* found = nullptr;
    const auto look = [&](const PrEQ* system) {
        const std::span<EContext* const> contexts = system->Contexts();
        if (!contexts[0]->started && !contexts[0]->thread)
            return;  // most systems have no threads, only places for dozens of them
        for (EContext* runner : contexts) {
            const QElement* running = runner->running;
            if (running && running->dataSpace == dataSpace)
                found = runner;
        }
    };
    ForEachESystem(look, gESystemsEverUsed);
    return found;
}

static void WaitForThreadsIn(const DSHeader* dataSpace)
{
    constexpr uint32_t kPollMs = 10;
    while (EContext* runner = FindContextOf(dataSpace)) {
        ThThread thread = runner->thread;
        const bool raise = thread && ThThreadGetPriority(thread) < kThNormal;  // otherwise busier threads could keep it from ending
        if (raise)
            (void)ThThreadSetPriority(thread, kThNormal);
        ThSleep(kPollMs);
        if (raise && runner->thread == thread)  // an outside thread may have left the context meanwhile
            (void)ThThreadSetPriority(thread, kThBackground);
    }
}

void WaitForDataSpaceIdle(DSHeader* dataSpace)
{
    WaitForThreadsIn(dataSpace);
    // The end of a run closes its connections, which wakes clumps that it has left behind there. One that is no longer in its queue is about to
    // run: its thread has just taken it. Units that can't run here have no prepared clumps.
    std::for_each_n(dataSpace->clumps, dataSpace->initialized ? dataSpace->clumpCount : 0, [=](QElement& clump) {
        const auto isDue = [&] { return clump.dataSpace == dataSpace && __atomic_load_n(&clump.isDue, __ATOMIC_ACQUIRE) == kDueToRun; };
        for (int32_t tries = 0; isDue() && !RemESystemRunQ(clump.runner ? clump.runner->system : ESystemOf(&clump), &clump) && tries < 1000; tries++)
            ThSleep(1);
    });
    WaitForThreadsIn(dataSpace);
}

int32_t AnyEContextObserved()
{
    std::atomic_thread_fence(std::memory_order_seq_cst);  // everything from here on happens after the profiler was turned off
    uint32_t profiling = 0;
    ForEachEContext([&](EContext* runner) { profiling |= runner->profiling; });
    return profiling & 1;
}
